/*
 * Lays out the dictation settings in two groups: hotkey, way of dictating and microphone in a
 * section that stays open, looks and sounds in a stack that folds. Values come in as props and
 * changes leave through callbacks, so a new value appears here once the owner passes it back. Only
 * the folding is remembered here, in sessionStorage.
 */
import { ChevronDown } from 'lucide-react';
import { getPlatform } from '../../../base/ui/platform.ts';
import { Cell } from '../../../kit/ui/Cell.tsx';
import { CellStack } from '../../../kit/ui/CellStack.tsx';
import { MotionProvider } from '../../../kit/ui/MotionProvider.tsx';
import { Section } from '../../../kit/ui/Section.tsx';
import type { ActivationMode } from '../../common/settings.ts';
import { ChoiceRow } from './ChoiceRow.tsx';
import { HotkeyRow, type HotkeyRowProps } from './HotkeyRow.tsx';
import { MicrophoneRow, type MicrophoneRowProps } from './MicrophoneRow.tsx';
import '../panel.css';
import './dictationSettings.css';

/** Remembered for as long as the window, which gives up its page while it is hidden. */
const EXPANDED_KEY = 'lookAndSoundExpanded';

/**
 * The props of both rows are joined, and whatever the panel doesn't take itself is spread into
 * each of them. A name that both rows use must therefore mean the same in the two.
 */
export interface DictationSettingsPanelProps extends HotkeyRowProps, MicrophoneRowProps {
  activationMode: ActivationMode;
  onActivationModeChange: (mode: ActivationMode) => void;
  /**
   * The opposite of what its switch shows: true here is a switch that is off, and turning that
   * switch on reports false.
   */
  hideCapsule: boolean;
  onHideCapsuleChange: (hidden: boolean) => void;
  /**
   * Counts as true when left out, and matters only on macOS with the callback below.
   */
  showDockIcon?: boolean;
  /** Without it there is no such switch. */
  onShowDockIconChange?: (shown: boolean) => void;
  audioCuesEnabled: boolean;
  onAudioCuesEnabledChange: (enabled: boolean) => void;
}

/** The general settings of dictation. It keeps none of them: its owner hears of every change. */
export function DictationSettingsPanel({
  activationMode,
  onActivationModeChange,
  hideCapsule,
  onHideCapsuleChange,
  showDockIcon = true,
  onShowDockIconChange,
  audioCuesEnabled,
  onAudioCuesEnabledChange,
  ...rows
}: DictationSettingsPanelProps) {
  // Whatever the choice reports other than 'tap' becomes 'push', which narrows its plain string to
  // an ActivationMode. The stack starts folded when nothing is stored, since null is not 'true'.
  return (
    <MotionProvider>
      <div className="dictation-settings">
        <Section>
          <Section.Item>
            <HotkeyRow {...rows} />
            <ChoiceRow
              title="Способ диктовки"
              options={[
                ['push', 'Удерживать хоткей'],
                ['tap', 'Старт-стоп'],
              ]}
              value={activationMode}
              onChange={(mode) => onActivationModeChange(mode === 'tap' ? 'tap' : 'push')}
            />
            <MicrophoneRow {...rows} />
          </Section.Item>
        </Section>
        <CellStack
          ariaLabel="Внешний вид и звуки"
          defaultExpanded={sessionStorage.getItem(EXPANDED_KEY) === 'true'}
          onExpandedChange={(expanded) => sessionStorage.setItem(EXPANDED_KEY, String(expanded))}
        >
          <CellStack.Morph rotateEndOnExpand>
            <Cell end={<Cell.Text title={<ChevronDown size={20} />} />}>
              <Cell.Text title="Внешний вид и звуки" />
            </Cell>
            <Cell>
              <Cell.Text title="Внешний вид и звуки" />
            </Cell>
          </CellStack.Morph>
          <SwitchRow
            title="Показывать капсулу"
            value={!hideCapsule}
            onChange={(shown) => onHideCapsuleChange(!shown)}
          />
          {getPlatform() === 'darwin' && onShowDockIconChange && (
            <SwitchRow
              title="Показывать иконку в Dock"
              value={showDockIcon}
              onChange={onShowDockIconChange}
            />
          )}
          <SwitchRow title="Звуки диктовки" value={audioCuesEnabled} onChange={onAudioCuesEnabledChange} />
        </CellStack>
      </div>
    </MotionProvider>
  );
}

interface SwitchRowProps {
  title: string;
  value: boolean;
  onChange: (isOn: boolean) => void;
}

/**
 * The title serves as both the visible text and the accessible name. The panel above may use this
 * constant before its declaration because it is looked up only at rendering, when the module has
 * been evaluated.
 */
const SwitchRow = ({ title, ...state }: SwitchRowProps) => (
  <Cell.Switch {...state} ariaLabel={title}>
    <Cell.Text title={title} />
  </Cell.Switch>
);
