import { type GivenMetadata, summaryMetadata } from '#shared/esante/submission.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareCards, type Person, personOf, type SamePerson } from '#shared/patients/same-person.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { withCard } from '../pins.ts';
import { type FoundPatient, lookupDspPatient } from '../search.ts';
import { sendToRecord } from '../uploads.ts';
import type { PreparedSummary } from './operations.ts';

interface Options {
  /** The user has said that the platform's person is the patient. */
  isSamePerson?: boolean;
  pin?: string;
  metadata?: GivenMetadata;
}

/** Sends a patient's summary to his shared record, unless the platform knows somebody else by his matricule. */
export async function sendSummary(
  call: Call,
  patientId: number,
  { pdf, digest, card }: PreparedSummary,
  { isSamePerson, pin, metadata = {} }: Options,
): Promise<void> {
  const matricule = card.no_matricule === 1 ? '' : normalizeMatricule(card.matricule);
  if (!matricule) refuse('esante_matricule_missing');
  await withCard(
    call,
    async (access) => {
      const found = await lookupDspPatient(access, { matricule, lastname: '', firstname: '', birthDate: '' });
      const verdict = judge(personOf(card), found);
      if (verdict === 'different') refuse('esante_patient_differs');
      const [patient] = found as [FoundPatient];
      if (verdict === 'ask' && !isSamePerson) refuse('esante_patient_unsure', describe(patient));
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
function judge(own: Person, found: readonly FoundPatient[]): SamePerson {
  const verdicts = found.map(({ match, birthDate, matricule }) =>
    compareCards(own, {
      name: match.givenName,
      surname: match.familyNameSP || match.familyNameBR,
      maidenName: match.familyNameBR,
      matricule,
      birthDate: birthDate.replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3'),
    }),
  );
  return verdicts.every((each) => each === verdicts[0]) ? verdicts[0]! : 'ask';
}

const describe = ({ firstname, lastname, birthDate }: FoundPatient) => ({
  name: `${firstname} ${lastname}`,
  birthDate: birthDate.replace(/^(\d{4})-?(\d\d)-?(\d\d).*$/, '$3/$2/$1'),
});
