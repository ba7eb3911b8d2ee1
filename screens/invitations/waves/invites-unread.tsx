import { Alert } from '@mantine/core';
import { useTranslation } from 'react-i18next';

/** Without the earlier invitations, nobody can tell who would be invited twice. */
export function InvitesUnread() {
  const { t } = useTranslation();
  return (
    <Alert color="red" role="alert" flex="none">
      {t(
        'invitePatients.statusesLoadFailed',
        'Les invitations déjà envoyées n’ont pas pu être lues. Actualisez avant d’envoyer.',
      )}
    </Alert>
  );
}
