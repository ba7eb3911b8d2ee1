/*
 * Sends a prepared summary to the shared record of the person found under the card's matricule.
 * The lookup and the upload share one card access. In between, the people found are compared with
 * the local card, and a doubtful match goes ahead only if the caller has named that very person.
 */
import { type GivenMetadata, summaryMetadata } from '#shared/esante/submission.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareCards, type Person, personOf } from '#shared/patients/same-person.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { withCard } from '../pins.ts';
import { type FoundPatient, lookupDspPatient } from '../search.ts';
import { sendToRecord } from '../uploads.ts';
import type { PreparedSummary } from './operations.ts';

interface Options {
  /** The DSP id of the person of whom the user has said that he is the patient. */
  samePerson?: string;
  pin?: string;
  /**
   * Laid over the default summary metadata, so a key given here wins.
   */
  metadata?: GivenMetadata;
}

/** Sends a patient's summary to his shared record, unless the platform knows somebody else by his matricule. */
export async function sendSummary(
  call: Call,
  patientId: number,
  { pdf, digest, card }: PreparedSummary,
  { samePerson, pin, metadata = {} }: Options,
): Promise<void> {
  const matricule = card.no_matricule === 1 ? '' : normalizeMatricule(card.matricule);
  if (!matricule) refuse('esante_matricule_missing');
  await withCard(
    call,
    async (access) => {
      const found = await lookupDspPatient(access, { matricule, lastname: '', firstname: '', birthDate: '' });
      const { patient, isSure } = choose(personOf(card), found);
      // The refusal carries the dspId that a second call has to give back as samePerson. It is
      // compared with the person chosen now, so a confirmation given for somebody else doesn't
      // count.
      if (!isSure && patient.dspId !== samePerson) refuse('esante_patient_unsure', describe(patient));
      await sendToRecord(call, access, {
        subject: `summary ${patientId}`,
        patient,
        metadata: { ...summaryMetadata, ...metadata },
        content: { pdf: Buffer.from(pdf, 'base64') },
        digest,
        summaryOf: patientId,
      });
    },
    pin,
  );
}

/** Several people under one number are a mistake there, which only the user can judge. */
function choose(own: Person, found: readonly FoundPatient[]): { patient: FoundPatient; isSure: boolean } {
  const verdicts = found.map((patient) => compareCards(own, personAt(patient)));
  // A verdict that doesn't occur has index -1, which finds nobody, so the next choice is tried.
  // With the verdicts 'ask' and 'same' the second person is taken, but isSure stays false because
  // two were found.
  const patient = found[verdicts.indexOf('same')] ?? found[verdicts.indexOf('ask')];
  if (!patient) return refuse('esante_patient_differs');
  return { patient, isSure: found.length === 1 && verdicts[0] === 'same' };
}

/**
 * Turns 19621107 into 1962-11-07 for the comparison, and leaves a date in another form as it is.
 */
const personAt = ({ match, birthDate, matricule }: FoundPatient): Person => ({
  name: match.givenName,
  surname: match.familyNameSP || match.familyNameBR,
  maidenName: match.familyNameBR,
  matricule,
  birthDate: birthDate.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3'),
});

/**
 * Gives the user 07/11/1962 for either 19621107 or 1962-11-07.
 */
const describe = ({ dspId, firstname, lastname, birthDate }: FoundPatient) => ({
  dspId,
  name: `${firstname} ${lastname}`,
  birthDate: birthDate.replace(/^(\d{4})-?(\d\d)-?(\d\d).*$/, '$3/$2/$1'),
});
