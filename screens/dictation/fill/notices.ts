/*
 * Tells the user how a fill has ended, in a notice that names the patient and the block. Both
 * functions fetch the name first, so the notice appears only once that request has settled.
 */
import i18next from 'i18next';
import { type AiProvider, PROVIDER_LABEL } from '#shared/ai/providers.ts';
import { fullName } from '#shared/documents/people.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { fetchAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import type { FillTarget } from '../../record/extension-points.ts';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { aiFailureText } from '../settings/problems.ts';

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
  // Set only for a refusal that names a known provider. Otherwise it is false or undefined, and
  // the filter below drops it, so the reason stands without a service and colon before it.
  const service = error instanceof Refusal && PROVIDER_LABEL[error.detail.provider as AiProvider];
  const reason = [service, aiFailureText(error)].filter(Boolean).join(`${colon()} `);
  notifyWithAction(`${await nameOf(patientId, doctor)} · ${slot.name}${colon()} ${reason}`, {
    label: i18next.t('ui.retry', 'Réessayer'),
    run: retry,
    group: `fill ${patientId} ${key}`,
    color: 'red',
  });
}

const nameOf = async (patientId: number, doctor: string | undefined): Promise<string> => {
  // A failed lookup gives an empty name instead of a rejection, so the notice still comes, if only
  // with the block's name.
  const card = await fetchAnswer('get-patient', { id: patientId }, doctor).catch(() => null);
  return card ? fullName(card) : '';
};
