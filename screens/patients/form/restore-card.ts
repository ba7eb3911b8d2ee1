import { Refusal } from '../../data/bridge.ts';
import { useRequest } from '../../data/operations.ts';

/** Restores a deleted card. Whoever has its app account by now keeps it. */
export function useRestoreCard(): (id: number) => Promise<void> {
  const request = useRequest();
  return async (id) => {
    let answer = await request('restore-patient', { id });
    if ('error' in answer && answer.error === 'appAccountHeld') {
      const { holder } = answer;
      answer = await request('restore-patient', {
        ...{ id, appAccount: 'withoutAccount', holderPatientId: holder.id },
      });
    }
    if ('error' in answer && answer.error !== 'idExists') throw new Refusal(`restore_${answer.error}`);
  };
}
