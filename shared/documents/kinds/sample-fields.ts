/*
 * Holds what the pathology requests share: their first fields, the sampling day and time, some
 * labels and the reading of a typed time. Printing and the check for problems both go through
 * `parseSamplingTime`, so they agree on which times can be read.
 */
import { text } from '../../screen-text.ts';
import { flag, line } from '../forms/fields.ts';
import type { Field, FormState, Problem } from '../forms/form-def.ts';
import { printedDayField, requestDate } from '../forms/request-fields.ts';
import type { PrintedPatient } from '../people.ts';

const copiesHint = {
  text: text('pathologyForms.copiesPourHint', 'Les médecins qui reçoivent aussi le résultat'),
};

/** The head of both pathology requests. */
export const pathologyFields: readonly Field[] = [
  requestDate,
  flag('urgent', text('pathologyForms.urgent', 'Urgent'), { isHalf: true, meaning: 'Urgent' }),
  flag('nonAffilie', text('pathologyForms.nonAffilie', 'Non affilié à la CNS'), {
    proposed: ({ patient }) => isNonCnsInsured(patient),
  }),
  line('copiesPour', text('pathologyForms.copiesPour', 'Copies du résultat pour'), {
    note: () => copiesHint,
    meaning: 'Copies of the result to',
  }),
  flag('oppositionDsp', text('pathologyForms.oppositionDsp', 'Le patient s’oppose au dépôt dans le DSP'), {
    meaning: 'The patient objects to filing in the shared care record',
  }),
  line('nombreFlacons', text('pathologyForms.nombreFlacons', 'Nombre de flacons'), {
    heading: text('pathologyForms.conditionnement', 'Prélèvement'),
    isRequired: true,
    meaning: 'Number of containers',
  }),
  ...samplingFields(true),
];

/**
 * This has to stay a function declaration. `pathologyFields` above calls it while the module
 * loads, and a `const` would not be initialised by then.
 */
export function samplingFields(isRequired: boolean): Field[] {
  const isFresh = true;
  return [
    printedDayField('datePrelevement', text('pathologyForms.datePrelevement', 'Date du prélèvement'), {
      isHalf: true,
      means: 'last',
      isRequired,
      isFresh,
    }),
    line('heurePrelevement', text('pathologyForms.heurePrelevement', 'Heure du prélèvement'), {
      placeholder: '08:30',
      isRequired,
      isFresh,
    }),
  ];
}

export const fixations = [
  { value: 'fixe', label: text('demandeAnapathGeneralModal.fixe', 'fixé') },
  { value: 'non_fixe', label: text('demandeAnapathGeneralModal.nonFixe', 'non fixé') },
];

export const clinicalInformation = text('pathologyForms.renseignementsCliniques', 'Renseignements cliniques');

/**
 * Without a known insurance the answer is false, so the box is not proposed as ticked on a mere
 * gap in the record.
 */
export function isNonCnsInsured(patient: PrintedPatient | undefined): boolean {
  return !!patient?.insurance && !['CNS', 'CMFEP'].includes(patient.insurance);
}

/** Reads "8", "8 h 30", "08:30:00" or "830". Minutes that weren't written stay empty. Returns null for anything else. */
export function parseSamplingTime(typed: string): [hours: string, minutes: string] | null {
  const time = typed.trim();
  // An empty time is no error: the pair is truthy, so no problem is reported, and its empty hours
  // keep it from being printed.
  if (!time) return ['', ''];
  // The first pattern wants a mark between hours and minutes, so "830" fails it and the second
  // splits it into 8 and 30. If neither fits, the empty list leaves `hours` undefined and the
  // check below returns null.
  const [, hours, minutes = ''] =
    /^(\d{1,2})(?:\s*[:h.]\s*(?:(\d{1,2})(?::\d\d)?\s*(?:min)?)?)?$/i.exec(time) ??
    /^(\d{1,2})(\d\d)$/.exec(time) ??
    [];
  if (!hours || Number(hours) > 23 || Number(minutes) > 59) return null;
  return [hours.padStart(2, '0'), minutes ? minutes.padStart(2, '0') : ''];
}

export function printedSamplingTime({ heurePrelevement }: FormState): FormState {
  const time = parseSamplingTime(String(heurePrelevement));
  // "8 h 30" becomes "08 h 30", and a bare "8" becomes "08 h " with the minutes left open. An
  // empty or unreadable time gives an object without the key, so there is nothing to put in place
  // of the typed value.
  return time?.[0] ? { heurePrelevement: time.join(' h ') } : {};
}

export const samplingTimeProblems = (state: FormState): Problem[] =>
  parseSamplingTime(String(state.heurePrelevement))
    ? []
    : [
        {
          field: 'heurePrelevement',
          message: { text: text('demandeAnapathGeneralModal.heureInvalide', 'Heure illisible') },
        },
      ];
