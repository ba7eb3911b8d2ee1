import { Alert, Button, Group } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { DoctorRegistrationForm } from './registration-form.tsx';

/** For a doctor who works from another agenda: says that the activation of the online one was left half-way. */
export function ActivationNotice() {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const mayActivate = usePermission('settings.access');
  const state = useAnswer('agenda-activation-state', {}).data;
  const mode = useAnswer('agenda-registration', { openCalendar: true }).data?.practiceMode;
  // A practice with an agenda of its own goes online from the settings.
  if (!mayActivate || !state?.documentsSigned || (mode !== 'none' && mode !== 'transferred')) return null;
  return (
    <Alert color="orange" flex="none" data-testid="ics-queue-activation-incomplete">
      <Group justify="space-between">
        {t('icsQueue.activationIncomplete', 'L’activation de l’agenda en ligne n’est pas terminée.')}
        <Button variant="default" size="compact-sm" onClick={() => setOpen(true)}>
          {t('icsQueue.completeActivation', 'Terminer l’activation')}
        </Button>
      </Group>
      {isOpen && (
        <Dialog
          title={t('icsQueue.completeActivation', 'Terminer l’activation')}
          onClose={() => setOpen(false)}
        >
          <DoctorRegistrationForm state={state} />
        </Dialog>
      )}
    </Alert>
  );
}
