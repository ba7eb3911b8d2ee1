import i18next from 'i18next';
import { fullName } from '#shared/documents/people.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { fetchAnswer } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import type { FillTarget } from '../../record/extension-points.ts';
import { notifyWithAction } from '../../ui/notify-with-action.tsx';

/** For a block that was filled while it was off the screen. */
export async function tellReady({ patientId, slot }: FillTarget, doctor: string | undefined): Promise<void> {
  const values = { name: await nameOf(patientId, doctor), block: slot.name };
  notifySuccess(
    i18next.t('aiDictation.toast.readyOffscreen', '{{name}} : « {{block}} » est rempli.', values),
  );
}

/** A failure names the patient and the block: the user may have gone on. What he typed stays. */
export async function tellFailure(
  { patientId, slot, key }: FillTarget,
  error: unknown,
  retry: () => void,
  doctor: string | undefined,
): Promise<void> {
  notifyWithAction(`${await nameOf(patientId, doctor)} · ${slot.name} : ${errorText(error)}`, {
    label: i18next.t('ui.retry', 'Réessayer'),
    run: retry,
    group: `fill ${patientId} ${key}`,
    color: 'red',
  });
}

const nameOf = async (patientId: number, doctor: string | undefined): Promise<string> => {
  const card = await fetchAnswer('get-patient', { id: patientId }, doctor).catch(() => null);
  return card ? fullName(card) : '';
};
