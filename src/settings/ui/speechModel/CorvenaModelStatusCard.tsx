/*
 * Turns what is known of the speech model into a headline with one control below it. The outer
 * card derives words, phase and per cent from the status and hands them to an inner card, which
 * never sees the status itself. The inner card shows a row with the progress, which turns into a
 * retry after a failure, or a button that leads on once the model is ready. The only state that
 * moves by itself is the loading progress, and it lives in the hook.
 */
import { AnimatePresence } from 'motion/react';
import * as m from 'motion/react-m';
import { Cell } from '../../../kit/ui/Cell.tsx';
import { Headline } from '../../../kit/ui/Headline.tsx';
import { KitButton } from '../../../kit/ui/KitButton.tsx';
import { MotionProvider } from '../../../kit/ui/MotionProvider.tsx';
import { pressable } from '../../../kit/ui/pressable.ts';
import { Section } from '../../../kit/ui/Section.tsx';
import type { CorvenaSidecarStatus, ModelFailure } from '../../../speech/common/corvenaSidecarStatus.ts';
import { CorvenaAvatar } from './CorvenaAvatar.tsx';
import { type ModelPhase, phaseOf, useModelProgress } from './modelPreparation.ts';
import '../panel.css';
import './speechModel.css';

interface Texts {
  title: string;
  description: string;
}

/**
 * Loading and downloading share a title, so only the description changes when one follows the
 * other.
 */
const TEXTS: Record<ModelPhase, Texts> = {
  unavailable: {
    title: 'Corvena недоступна',
    description: 'Локальная модель доступна только в macOS сборке',
  },
  failed: { title: 'Модель не запустилась', description: 'Попробуйте ещё раз' },
  ready: { title: 'Модель готова', description: 'Corvena загружена и готова к диктовке' },
  loading: {
    title: 'Подготавливаем модель',
    description: 'Запускаем Corvena. Обычно это занимает несколько секунд',
  },
  downloading: {
    title: 'Подготавливаем модель',
    description: 'Скачиваем файлы модели. Это нужно только при первом запуске',
  },
};

/** What people can do where it is known why there is no model. */
const ADVICE: Record<ModelFailure, string> = {
  network: 'Попробуйте выключить VPN или сменить Wi-Fi',
  'disk-full': 'На диске нет места. Освободите 900 МБ и повторите',
  'no-hub': 'Не задан адрес, откуда её скачать (VORLEN_MODEL_HUB)',
};

/**
 * The most exact reason wins: a known download failure with its advice, then the engine's own
 * detail, then the general text. With 'disk-full' and the detail 'the worker crashed', people read
 * the advice about disk space and not the detail.
 */
function textsFor(status: CorvenaSidecarStatus | null): Texts {
  const phase = phaseOf(status);
  // A null status counts as downloading, so the second check never decides anything; it tells the
  // compiler that `status` exists below.
  if (phase !== 'failed' || !status) return TEXTS[phase];
  const { modelFailure, healthDetail } = status;
  if (modelFailure) return { title: 'Модель не скачалась', description: ADVICE[modelFailure] };
  // An empty or absent detail spreads to nothing, which leaves the general description in place.
  return { ...TEXTS.failed, ...(healthDetail && { description: healthDetail }) };
}

export interface CorvenaModelStatusCardProps {
  /** Null until the first answer. */
  status: CorvenaSidecarStatus | null;
  restart: () => unknown;
  /**
   * While true, neither the retry nor the ready button gets its press handler.
   */
  isRestarting?: boolean;
  /** Whether a ready model leads on. */
  showReadyAction?: boolean;
  readyActionLabel?: string;
  /**
   * Without it the row stays, even when the model is ready and `showReadyAction` is set.
   */
  onReadyAction?: () => void;
}

/** How far the speech model is, and what to do about it. */
export function CorvenaModelStatusCard({ status, restart, ...card }: CorvenaModelStatusCardProps) {
  const phase = phaseOf(status);
  return (
    <ModelDownloadCard
      {...textsFor(status)}
      {...card}
      progress={useModelProgress(status)}
      isReady={phase === 'ready'}
      isError={phase === 'failed'}
      onRetry={restart}
    />
  );
}

export interface ModelDownloadCardProps
  extends Pick<
    CorvenaModelStatusCardProps,
    'isRestarting' | 'showReadyAction' | 'readyActionLabel' | 'onReadyAction'
  > {
  title: string;
  description: string;
  /** In whole per cent. */
  progress: number;
  isReady: boolean;
  /**
   * Wins over `progress` in the row: the per cent give way to the offer to retry.
   */
  isError: boolean;
  onRetry: () => unknown;
}

export function ModelDownloadCard({
  title,
  description,
  progress,
  isReady,
  isError,
  isRestarting = false,
  showReadyAction = false,
  readyActionLabel = 'Начать',
  onReadyAction,
  onRetry,
}: ModelDownloadCardProps) {
  // All three are needed, since a button without a callback would lead nowhere.
  const leadsOn = isReady && showReadyAction && onReadyAction;
  // The two keys mark button and row as different children, and `wait` lets the old one leave
  // before the new one enters. `initial={false}` keeps whichever is there at first from sliding
  // in.
  return (
    <MotionProvider>
      <section className="panel-column">
        <Headline title={title} description={description} />
        <AnimatePresence mode="wait" initial={false}>
          {leadsOn ? (
            <KitButton
              key="ready"
              className="model-ready"
              variant="filled"
              isShine
              label={readyActionLabel}
              {...(isRestarting ? { role: 'button', 'aria-disabled': true } : pressable(onReadyAction))}
              {...passBy(12)}
              transition={{ duration: 0.3, ease: [0.2, 0, 0, 1] }}
            />
          ) : (
            <m.div key="row" {...passBy(12)} transition={{ duration: 0.18, ease: [0.4, 0, 1, 1] }}>
              <Section>
                <Section.Item>
                  <Cell
                    start={<CorvenaAvatar />}
                    end={<Cell.Part type="Picker">{isError ? 'Повторить' : `${progress}%`}</Cell.Part>}
                    {...(isError && !isRestarting && pressable(onRetry))}
                  >
                    <Cell.Text
                      title="Corvena"
                      description={isError ? 'Ошибка' : 'Модель для распознавания речи'}
                      bold
                    />
                  </Cell>
                </Section.Item>
              </Section>
            </m.div>
          )}
        </AnimatePresence>
      </section>
    </MotionProvider>
  );
}

/** Comes from below, and leaves upwards. */
const passBy = (distance: number) => ({
  initial: { y: distance, opacity: 0, filter: 'blur(4px)' },
  animate: { y: 0, opacity: 1, filter: 'blur(0px)' },
  exit: { y: -distance, opacity: 0, filter: 'blur(4px)' },
});
