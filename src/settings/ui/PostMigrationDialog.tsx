/*
 * Puts the permissions section into a dialog that the user can finish once the required
 * permissions are there, or put off until later. Whether it is open is the caller's state. Putting
 * it off closes the dialog from here, while finishing calls onDone and leaves the closing to the
 * caller.
 */
import { useTranslation } from 'react-i18next';
import { getPlatform } from '../../base/ui/platform.ts';
import { DialogBox } from '../../kit/ui/DialogBoxes.tsx';
import { KitButton } from '../../kit/ui/KitButton.tsx';
import { pressable } from '../../kit/ui/pressable.ts';
import { PermissionsSection } from './permissions/PermissionsSection.tsx';
import { areRequiredPermissionsMet } from './permissions/permissions.ts';
import { usePermissions } from './permissions/usePermissions.ts';

interface PostMigrationDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onDone: () => void;
}

/** macOS gives permissions to an application of one id; one that has got another has to be allowed again. */
export function PostMigrationDialog({ open, onOpenChange, onDone }: PostMigrationDialogProps) {
  const { t } = useTranslation();
  const permissions = usePermissions();
  const { micPermissionGranted, accessibilityPermissionGranted } = permissions;
  // Worked out at each render, so the done button comes alive as soon as the last required
  // permission is granted.
  const isDone = areRequiredPermissionsMet(
    micPermissionGranted,
    getPlatform(),
    accessibilityPermissionGranted,
  );
  const remindLater = () => {
    // Not waited for, and a failure is dropped, so the dialog closes at once either way.
    globalThis.bridge?.markBundleMigrationDismissed().catch(() => {});
    onOpenChange(false);
  };
  // Until the permissions are met, the done button gets no press handler at all, just the role and
  // aria-disabled that tell assistive technology about it.
  return (
    <DialogBox
      open={open}
      onOpenChange={onOpenChange}
      title={t('postMigration.title')}
      description={t('postMigration.description')}
      content={<PermissionsSection permissions={permissions} />}
    >
      <KitButton {...pressable(remindLater)} variant="plain" label={t('postMigration.remindLater')} />
      <KitButton
        {...(isDone ? pressable(onDone) : { role: 'button', 'aria-disabled': true })}
        variant={isDone ? 'filled' : 'disabled'}
        label={t('postMigration.done')}
      />
    </DialogBox>
  );
}
