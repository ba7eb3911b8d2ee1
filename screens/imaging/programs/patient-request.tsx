/*
 * Takes a patient request that waits in the back end and turns it into navigation: straight to the
 * card when a single, certain candidate is found, otherwise to the patient search with the name
 * filled in and a warning. The component draws nothing. Its effect calls `take` at the start, at
 * each change of visibility and after the back end's 'started-again' event; `take` hands the
 * request to `open`, which relies on `findCandidates` to search and to grade the hits. A search
 * that fails counts as an incomplete one, so the user still lands on the search page.
 */
import { use, useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { compareCards, personOf } from '#shared/patients/same-person.ts';
import { onBackEndEvent } from '../../data/bridge.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, fetchAnswer, makeRequest, WindowDoctor } from '../../data/operations.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePermission } from '../../shell/context.ts';

/**
 * The answer is empty when nobody waits. `take` checks for that, so `open` and `findCandidates`
 * can count on a request.
 */
type Request = NonNullable<AnswerOf<'take-patient-request'>>;

/** Opens the patient whom DS-Win hands over, or the search if it isn't certain who he is. */
export function PatientRequests() {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const navigate = useNavigate();
  const openPatient = useOpenPatient();
  // As an effect event it reads the current doctor and navigation functions without being a
  // dependency, so the effect below doesn't attach its listeners again at every render.
  const take = useEffectEvent(async () => {
    // Another window is the one in front, which is to show him.
    if (document.hidden) return;
    try {
      const request = await makeRequest('take-patient-request', {}, doctor);
      if (request) await open(request);
    } catch (error) {
      console.error('Failed to open the patient sent by DS-Win:', error);
    }
  });

  async function open(request: Request): Promise<void> {
    // An empty list alone would look like "this patient doesn't exist". `isComplete: false` keeps
    // a failed search from being reported that way.
    const { candidates, isComplete } = await findCandidates(request, doctor).catch(() => ({
      candidates: [],
      isComplete: false,
    }));
    const [only, ...others] = candidates;
    // One certain hit beside one uncertain hit leaves `others` with one entry, so the user
    // chooses. A person without a local id can't be opened directly either.
    if (only?.patientId && only.isCertain && !others.length) return openPatient(only.patientId);
    const patient = [request.lastName, request.firstName].filter(Boolean).join(' ');
    await navigate('/patients/patient-search', { state: { query: patient } });
    // Only a birth date together with the matricule or both names is enough to say that the
    // patient isn't here. With a birth date and a last name alone, an empty result still asks the
    // user to pick.
    const isSpecific = request.birthDate && (request.matricule || (request.lastName && request.firstName));
    notifyWarning(
      isComplete && isSpecific && !candidates.length
        ? t(
            'imagingLink.dswinRequest.notFound',
            '{{patient}}, venu de DS-Win, n’est pas encore dans Vuzo : cherchez-le ou créez sa fiche.',
            { patient },
          )
        : t(
            'imagingLink.dswinRequest.pick',
            '{{patient}}, venu de DS-Win : choisissez le bon patient dans la liste.',
            {
              patient,
            },
          ),
    );
  }

  const mayOpen = usePermission('patients.profile');
  useEffect(() => {
    // Before a doctor's account is open, the patient waits.
    if (!doctor || !mayOpen) return;
    // A request may already be waiting when this mounts, before any event comes.
    void take();
    const takeAgain = () => void take();
    document.addEventListener('visibilitychange', takeAgain);
    const stopListening = onBackEndEvent('started-again', takeAgain);
    return () => {
      document.removeEventListener('visibilitychange', takeAgain);
      stopListening();
    };
  }, [doctor, mayOpen]);
  return null;
}

/** The practice's cards that are the person's, or may be. */
async function findCandidates(
  { lastName, firstName, birthDate, matricule }: Request,
  doctor: string | undefined,
) {
  const sought = { surname: lastName, name: firstName, birthDate, matricule };
  // For "Weber", "Anna Maria" and "1980-03-07" the texts are the matricule, "Weber Anna" and
  // "19800307". Only the first given name is searched, and empty texts are skipped below.
  const texts = [matricule, `${lastName} ${firstName.split(' ')[0]}`.trim(), birthDate?.replaceAll('-', '')];
  const answers = await Promise.all(
    texts.flatMap((q) =>
      q ? fetchAnswer('search-practice-patients', { q, waitsForAll: true }, doctor) : [],
    ),
  );
  // Several texts can find the same person. Keyed by `person.key` he counts once; as a duplicate
  // he would fill `others` in `open` and never be opened directly.
  const persons = new Map(answers.flatMap(({ persons }) => persons.map((person) => [person.key, person])));
  const candidates = [...persons.values()].flatMap(({ bestRecord, localPatientId: patientId }) => {
    // Any verdict other than 'different' keeps the card as a candidate, but only 'same' makes it
    // certain.
    const verdict = compareCards(personOf(bestRecord), sought);
    return verdict === 'different' ? [] : { patientId, isCertain: verdict === 'same' };
  });
  // One failed or cut answer is enough to make the whole result incomplete, because the missing
  // hits might include the patient.
  return { candidates, isComplete: answers.every(({ failed, isCut }) => !failed.length && !isCut) };
}
