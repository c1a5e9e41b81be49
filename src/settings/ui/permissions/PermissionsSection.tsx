/*
 * Shows what dictation still has to be allowed, in one of two looks that are both fed by the
 * object that usePermissions returns. PermissionsSection picks the list and puts the microphone
 * and paste-tool warnings below it, so the looks share them. The page turns the grants into an
 * array of rows for ZovududePermissionsList, while the compact look writes its cards out directly.
 * No state is kept here: a press calls a request function from that object, and the new grant
 * comes back through the props.
 */
import { Accessibility, Check, Mic } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { getPlatform } from '../../../base/ui/platform.ts';
import { AppLogo } from '../../../kit/ui/AppLogo.tsx';
import { Cell } from '../../../kit/ui/Cell.tsx';
import { Headline } from '../../../kit/ui/Headline.tsx';
import { KitButton } from '../../../kit/ui/KitButton.tsx';
import { MotionProvider } from '../../../kit/ui/MotionProvider.tsx';
import { pressable } from '../../../kit/ui/pressable.ts';
import { Section } from '../../../kit/ui/Section.tsx';
import { PermissionAvatar, type PermissionKind } from './PermissionAvatar.tsx';
import { MicPermissionWarning, PasteToolsInfo } from './PermissionWarnings.tsx';
import type { UsePermissionsReturn } from './usePermissions.ts';
import '../panel.css';
import './permissions.css';

interface PermissionsSectionProps {
  permissions: UsePermissionsReturn;
  /** `zovudude` is a page of its own; `compact` are cards in a dialog. */
  variant?: 'compact' | 'zovudude';
}

/** Where people allow what dictation needs, and read why it doesn't work. */
export function PermissionsSection({ permissions, variant = 'compact' }: PermissionsSectionProps) {
  const { micPermissionGranted, micPermissionError, pasteToolsInfo } = permissions;
  // Both candidates are declared at module level, so the component type changes only with the
  // variant. One created during the render would be a new type each time, and React would remount
  // everything in it.
  const List = variant === 'zovudude' ? PermissionsPage : PermissionCards;
  // A failed request leaves an earlier grant standing, so a grant and an error can exist together;
  // the microphone warning then stays hidden. The paste-tool report is null until the first check
  // has answered, so nothing about tools appears before that.
  return (
    <div className="permissions">
      <List permissions={permissions} />
      {!micPermissionGranted && micPermissionError && (
        <MicPermissionWarning
          error={micPermissionError}
          onOpenSoundSettings={permissions.openSoundInputSettings}
          onOpenPrivacySettings={permissions.openMicPrivacySettings}
        />
      )}
      {pasteToolsInfo?.platform === 'linux' && !pasteToolsInfo.available && (
        <PasteToolsInfo
          pasteToolsInfo={pasteToolsInfo}
          isChecking={permissions.isCheckingPasteTools}
          onCheck={permissions.checkPasteToolsAvailability}
        />
      )}
    </div>
  );
}

function PermissionsPage({ permissions }: Pick<PermissionsSectionProps, 'permissions'>) {
  const { t } = useTranslation();
  const isMac = getPlatform() === 'darwin';
  // On macOS the description names pasting from the first render. Elsewhere it waits for the
  // report: while that is null, or says that no permission is required, the sentence speaks of the
  // microphone alone.
  const asksToPaste = isMac || permissions.pasteToolsInfo?.requiresPermission;
  const rows: ZovududePermission[] = [
    {
      kind: 'microphone',
      title: t('onboarding.permissions.microphoneTitle'),
      granted: permissions.micPermissionGranted,
      onRequest: permissions.requestMicPermission,
      buttonText: 'Разрешить',
      avatarUserId: 3,
    },
  ];
  // Once granted, this row stays and shows its check mark, whereas the compact look removes its
  // accessibility card.
  if (isMac) {
    rows.push({
      kind: 'accessibility',
      title: t('onboarding.permissions.accessibilityTitle'),
      granted: permissions.accessibilityPermissionGranted,
      onRequest: permissions.requestAccessibilityPermission,
      buttonText: 'Разрешить',
      avatarUserId: 5,
    });
  }
  return (
    <ZovududePermissionsList
      title="Разрешите доступы"
      description={`Ворлену нужен доступ к ${asksToPaste ? 'вставке текста и\u00a0' : ''}микрофону, чтобы диктовка работала в любых приложениях`}
      permissions={rows}
    />
  );
}

interface ZovududePermission {
  /**
   * Also the React key of the row, so a list may hold a kind only once.
   */
  kind: PermissionKind;
  title: string;
  granted: boolean;
  /**
   * Typed as unknown so that asynchronous request functions fit as well as plain ones.
   */
  onRequest: () => unknown;
  buttonText: string;
  avatarUserId: number;
}

interface ZovududePermissionsListProps {
  title: string;
  description: string;
  permissions: ZovududePermission[];
}

/**
 * Knows nothing of the system or the hook: texts, order and grants all come from the caller.
 */
export function ZovududePermissionsList({ title, description, permissions }: ZovududePermissionsListProps) {
  return (
    <MotionProvider>
      <section className="panel-column">
        <AppLogo showBuildLabel={false} />
        <Headline title={title} description={description} />
        <Section>
          <Section.Item>
            {permissions.map((permission) => (
              <ZovududePermissionRow key={permission.kind} permission={permission} />
            ))}
          </Section.Item>
        </Section>
      </section>
    </MotionProvider>
  );
}

/**
 * While the permission is missing, the whole cell takes the press, and the button in it only shows
 * the label; its tabIndex of -1 keeps it out of the tab order. After the grant the spread receives
 * false, which adds no props, so the row no longer reacts.
 */
export function ZovududePermissionRow({ permission }: { permission: ZovududePermission }) {
  const { kind, title, granted, onRequest, buttonText, avatarUserId } = permission;
  return (
    <Cell
      start={<PermissionAvatar kind={kind} userId={avatarUserId} />}
      end={
        granted ? (
          <Cell.Part type="Picker">✓</Cell.Part>
        ) : (
          // The row is the button.
          <KitButton className="permission-button" variant="filled" label={buttonText} tabIndex={-1} />
        )
      }
      {...(!granted && pressable(onRequest))}
    >
      <Cell.Text title={title} bold />
    </Cell>
  );
}

/**
 * The microphone card outlives its grant and turns into a check mark. The accessibility card is
 * unmounted by its grant, which is why it can pass a constant false.
 */
function PermissionCards({ permissions }: Pick<PermissionsSectionProps, 'permissions'>) {
  const { t } = useTranslation();
  const { micPermissionGranted, accessibilityPermissionGranted } = permissions;
  return (
    <>
      <PermissionCard
        icon={<Mic size={20} />}
        title={t('onboarding.permissions.microphoneTitle')}
        description={t('onboarding.permissions.microphoneDescription')}
        granted={micPermissionGranted}
        onRequest={permissions.requestMicPermission}
        buttonText={t('onboarding.permissions.grant')}
      />
      {getPlatform() === 'darwin' && !accessibilityPermissionGranted && (
        <PermissionCard
          icon={<Accessibility size={20} />}
          title={t('onboarding.permissions.accessibilityTitle')}
          description={t('onboarding.permissions.accessibilityDescription')}
          granted={false}
          onRequest={permissions.requestAccessibilityPermission}
          buttonText={t('onboarding.permissions.openSystemSettings')}
        />
      )}
    </>
  );
}

interface PermissionCardProps {
  icon: ReactNode;
  title: string;
  description: string;
  granted: boolean;
  /**
   * Becomes the click handler as it is, so it is called with the click event as its argument. A
   * function with an optional first parameter would take the event for it.
   */
  onRequest: () => unknown;
  buttonText: string;
}

export function PermissionCard({
  icon,
  title,
  description,
  granted,
  onRequest,
  buttonText,
}: PermissionCardProps) {
  // React writes false into a data attribute as the text "false", which a selector for the mere
  // presence of data-granted would still match. Undefined leaves the attribute out.
  return (
    <div className="permission-card" data-granted={granted || undefined}>
      <div className="permission-icon">{granted ? <Check size={20} /> : icon}</div>
      <div className="permission-text">
        <h3>{title}</h3>
        <p>{description}</p>
      </div>
      {!granted && (
        <button type="button" className="small-button" onClick={onRequest}>
          {buttonText}
        </button>
      )}
    </div>
  );
}
