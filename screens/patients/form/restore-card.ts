/*
 * Gives a function that restores a card by its id, asks a second time if the app account is taken,
 * and then either throws or reports success.
 */
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';

/** Restores a deleted card. Whoever has its app account by now keeps it. */
export function useRestoreCard(): (id: number) => Promise<void> {
  const { t } = useTranslation();
  const request = useRequest();
  return async (id) => {
    let answer = await request('restore-patient', { id });
    if ('error' in answer && answer.error === 'appAccountHeld') {
      const { holder } = answer;
      answer = await request('restore-patient', {
        ...{ id, appAccount: 'withoutAccount', holderPatientId: holder.id },
      });
    }
    // Checks the last answer, so a refused second attempt throws too. Of the errors, idExists
    // alone passes as success.
    if ('error' in answer && answer.error !== 'idExists') throw new Refusal(`restore_${answer.error}`);
    notifySuccess(t('deletedPatients.restored', 'Fiche restaurée.'));
  };
}
