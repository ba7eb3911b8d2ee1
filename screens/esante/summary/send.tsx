/*
 * Sends a patient's stored summary as a card task and reports success. When the request is refused
 * because the patient is unsure, the user is shown the name and birth date from the refusal, and a
 * yes repeats the request with the dspId found there. The caller gets run, and in running the id
 * of the patient being sent.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { useCardTask } from '../card/use-card.tsx';

/** Sends a patient's stored summary to his shared record. */
export function useSendSummary() {
  const { t } = useTranslation();
  const request = useRequest();
  const [running, setRunning] = useState<number | null>(null);
  const { run } = useCardTask(async (patientId: number) => {
    const send = (samePerson?: string) =>
      request('send-adult-patient-summary', { patientId, samePerson }).then(() => true);
    try {
      return await send();
    } catch (error) {
      // Just this one refusal can be settled by a question; other failures go on to useCardTask.
      if (!(error instanceof Refusal && error.code === 'esante_patient_unsure')) throw error;
      const isSame = await confirm({
        title: t('adultPatientSummary.samePerson', 'Est-ce votre patient ?'),
        message: t(
          'adultPatientSummary.samePersonText',
          'Sous ce matricule, le dossier partagé est au nom de {{name}}, né(e) le {{birthDate}}.',
          error.detail,
        ),
        yes: t('adultPatientSummary.samePersonYes', 'Oui, envoyer'),
        no: t('adultPatientSummary.samePersonNo', 'Non, ne rien envoyer'),
      });
      // A no yields false, so run ends without the success notice. A failure of the second request
      // is not caught here.
      return isSame && send(String(error.detail.dspId));
    }
  });
  return {
    running,
    async run(patientId: number) {
      setRunning(patientId);
      const isSent = await run(patientId);
      setRunning(null);
      if (isSent)
        notifySuccess(
          t('adultPatientSummary.sendSuccess', 'Le résumé est dans le dossier partagé du patient.'),
        );
    },
  };
}
