/*
 * Builds the request for one fill from the conversation, the block's text and the settings. The
 * patients become P1, P2 and so on in the order of the conversation, and their cards are reduced
 * to a short description. The transcript includes the words that may still change.
 */
import i18next from 'i18next';
import type { AiDictationSettings, FillPatient, FillRequest } from '#shared/ai/dictation.ts';
import { daysBetween, localDay } from '#shared/dates.ts';
import { monthsOn, shownIdentity } from '#shared/patients/card.ts';
import { fetchAnswer } from '../../data/operations.ts';
import type { Patient } from '../../patients/current-patient.ts';
import type { FillTarget } from '../../record/extension-points.ts';
import type { Conversation } from '../engine/dictation.ts';
import { transcriptText, withPartial } from '../engine/transcript.ts';
import { instructionsFor } from '../settings/instructions.ts';

const languages: Record<string, string> = { fr: 'French', de: 'German', en: 'English', lb: 'Luxembourgish' };

/** What the model gets for a block: the patients by first name, age and sex only. */
export async function fillRequest(
  fillId: string,
  { patientId, slot, place }: FillTarget,
  block: string,
  { patients, segments, partial }: Conversation,
  settings: AiDictationSettings,
  doctor: string | undefined,
): Promise<FillRequest> {
  // Keeps the order of the patients, so that each card meets its own label below. One failed
  // lookup rejects the whole request.
  const cards = await Promise.all(patients.map((id) => fetchAnswer('get-patient', { id }, doctor)));
  return {
    ...{ fillId, slot, block },
    patients: patients.map((id, index) => describe(id, `P${index + 1}`, cards[index] ?? null)),
    thisPatient: `P${patients.indexOf(patientId) + 1}`,
    transcript: transcriptText(withPartial(segments, partial)),
    today: localDay(),
    writeLanguage: languages[i18next.language] ?? 'French',
    instructions: instructionsFor(settings, place, slot),
  };
}

/**
 * Without a card the first name is empty, and age and sex are null. A sex must match as a whole
 * word, in either case: "M" gives male, anything unknown null.
 */
function describe(patientId: number, label: string, card: Patient | null): FillPatient {
  const { birth_date, sex } = card ? shownIdentity(card) : { birth_date: null, sex: '' };
  return {
    ...{ patientId, label, firstName: card?.name?.trim() ?? '' },
    age: birth_date ? ageOn(birth_date) : null,
    sex: /^(male|m|masculin)$/i.test(sex) ? 'male' : /^(female|f|feminin)$/i.test(sex) ? 'female' : null,
  };
}

/** An age in words: years from two on, then months, then days. */
export function ageOn(birthDate: string, today = localDay()): string | null {
  const born = birthDate.slice(0, 10);
  const months = monthsOn(born, today);
  // Days written year first sort as text, so a birth after today is found by comparing strings.
  if (Number.isNaN(months) || born > today) return null;
  // On 2026-12-27, a birth on 2024-12-27 makes 24 months and gives "2 years"; one day later it is
  // "23 months".
  if (months >= 24) return `${Math.floor(months / 12)} years`;
  return months ? `${months} months` : `${daysBetween(born, today)} days`;
}
