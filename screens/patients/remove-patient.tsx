/*
 * Guards the deletion with two checks in a row: the usage that `request` reports, then the user's
 * answer. The hook gathers what it needs during render and hands back a function for later, which
 * stops at the first check that says no.
 */
import { Stack, Text } from '@mantine/core';
import { modals } from '@mantine/modals';
import { useTranslation } from 'react-i18next';
import { notifyError, notifySuccess } from '../data/notifications.ts';
import { useRequest } from '../data/operations.ts';
import { useDoctorName } from '../shell/context.ts';
import { confirm } from '../ui/pages/confirm.tsx';

/** Deletes a card after asking. A card with invoices stays. Returns whether it was deleted. */
export function useRemovePatient(): (patient: { id: number; name: string }) => Promise<boolean> {
  const { t } = useTranslation();
  const request = useRequest();
  const nameOf = useDoctorName();
  const remove = async ({ id, name }: { id: number; name: string }): Promise<boolean> => {
    const { invoices, fixedDataKeepers } = await request('get-patient-usage', { id });
    // The usage comes before the question, so nobody confirms a deletion that can't go ahead. The
    // notice isn't waited for: false comes back while it is still open.
    if (invoices > 0) {
      modals.openConfirmModal({
        title: t('patientsPage.hasInvoicesTitle', 'Cette fiche ne peut pas être supprimée'),
        children: t('patientsPage.hasInvoicesMsg', '{{name}} a des factures ({{count}}).', {
          name,
          count: invoices,
        }),
        labels: { confirm: t('ui.close', 'Fermer'), cancel: null },
        cancelProps: { display: 'none' },
      });
      return false;
    }
    // Only the first of `fixedDataKeepers` is named; with an empty list that paragraph falls away.
    const question = {
      title: t('patientsPage.deleteConfirmTitle', 'Supprimer la fiche de {{name}} ?', { name }),
      message: (
        <Stack>
          <Text>
            {t(
              'patientsPage.deleteConfirmMsg',
              'Elle reste parmi les fiches supprimées et peut être restaurée.',
            )}
          </Text>
          {fixedDataKeepers[0] && (
            <Text>
              {t(
                'patientsPage.fixedDataMove',
                'Ses données fixes, allergies comprises, et ses traitements chroniques passent sur sa fiche chez {{doctor}}.',
                { doctor: nameOf(fixedDataKeepers[0]) },
              )}
            </Text>
          )}
        </Stack>
      ),
      yes: t('commonButtons.delete', 'Supprimer'),
    };
    if (!(await confirm(question))) return false;
    const { deleted } = await request('delete-patient', { id });
    // The request can succeed and still answer that nothing was deleted; then no success is told.
    if (deleted) notifySuccess(t('patientsPage.deletedMsg', 'La fiche de {{name}} est supprimée.', { name }));
    return deleted;
  };
  // A failure of either request ends here as a notice and false, so the caller needs no catch of
  // its own.
  return (patient) =>
    remove(patient).catch((error) => {
      notifyError(error);
      return false;
    });
}
