/*
 * Builds the form for one kind of act prescription from its entry in `actMembers`. A kind with a
 * fixed act gets only the closing fields; the others also get a list of act cards. The cards live
 * in the state as a list under `actes` and in the row as JSON text: `unpack` reads them through
 * `actsOf`, `write` turns them back. Rules that span several fields of a nursing act sit in
 * `missingNursingActFields`, which `problems` calls.
 */
import { text } from '../../../screen-text.ts';
import { fold } from '../../../text.ts';
import { amount, area, expiry, flag, line, select, wholeNumber } from '../../forms/fields.ts';
import type { Field, FormDef, FormState, Problem } from '../../forms/form-def.ts';
import { count, prescribedOn, remarks, toFill } from '../../forms/prescription-fields.ts';
import { type ActKind, type ActMember, type ActPart, actMembers, actsOf, medicineActs } from './members.ts';

/** The form of a prescription of acts: a card for each act that is ticked in the list. */
export function formOf(kind: ActKind): { form: FormDef } {
  // The wide type `ActMember` is needed here: some entries have no `most` or `disclaimer`, and
  // without it these names could not be taken from the union.
  const { acts, parts, disclaimer, most }: ActMember = actMembers[kind];
  const closing = [
    ...(disclaimer ? [disclaimerField(disclaimer)] : []),
    { ...remarks(), ...(parts.includes('medicine') && { note: () => ({ text: remarksHint }) }) },
    { ...prescribedOn, isHalf: true },
    expiry,
  ];
  // An older row may have no value. Its form then shows what its page does.
  const read: FormDef['read'] = (row): FormState =>
    disclaimer ? { disclaimer: 'fixed' in acts ? row.disclaimer === 1 : row.disclaimer !== 0 } : {};
  // With a fixed act there is nothing to choose or unpack, so the title names it: "01 — R1 :
  // Rapport au médecin traitant".
  if ('fixed' in acts) {
    return { form: { title: `01 — ${acts.fixed.code} : ${acts.fixed.label}`, fields: closing, read } };
  }
  // A nurse's act may have a frequency and a duration in place of a count.
  const isNursing = parts.includes('medicine');
  // The nursing count is not required here, since a frequency with a duration can replace it;
  // `missingNursingActFields` decides. Elsewhere the count is required and starts at 1.
  const fields: Field[] = [
    { name: 'code', type: 'hidden', label: actLabel },
    line('label', actLabel, { isRequired: true }),
    isNursing
      ? line('nombre', count, { format: amount })
      : line('nombre', count, { format: wholeNumber, initial: '1', isRequired: true }),
    ...parts
      .flatMap((part) => partFields[part])
      .map((field) =>
        // A nurse's frequency and duration are numbers. The others' are texts, such as "1 à 2".
        isNursing && ['frequence', 'duree'].includes(field.name) ? { ...field, format: amount } : field,
      ),
  ];
  const list: Field = {
    name: 'actes',
    type: 'list',
    label: text('actForms.act', 'Acte {{number}}'),
    item: {
      fields,
      acts,
      add: text('soinsInfirmiersModal.search', 'Chercher un acte'),
      max: most,
      remove: text('actForms.remove', 'Retirer l’acte {{number}}'),
    },
  };
  const linesOf = (state: FormState) => state.actes as FormState[];
  return {
    form: {
      fields: [list, ...closing],
      // An empty column gives an empty list. Numbers come back as texts, so a stored 3 fills its
      // field as "3".
      unpack: (row) => ({ actes: actsOf(row.actes) }),
      read,
      // A nursing count stays a text because it may be blank: `Number('')` is 0, which would read
      // back as "0" and pass for a given count.
      write: (state) => ({
        actes: JSON.stringify(
          linesOf(state).map((act) => (isNursing ? act : { ...act, nombre: Number(act.nombre) })),
        ),
      }),
      // An empty list is reported alone. Otherwise each missing field is addressed by its path
      // from 0, while the summary counts from 1: `actes.0.duree` belongs to act 1.
      problems(state): Problem[] {
        if (!linesOf(state).length)
          return [{ field: 'actes', summary: { text: text('actForms.none', 'un acte') } }];
        return linesOf(state).flatMap((act, index) =>
          (isNursing ? missingNursingActFields(act) : []).map((name) => ({
            field: `actes.${index}.${name}`,
            summary: { text: list.label, values: { number: index + 1 } },
            message: toFill,
          })),
        );
      },
    },
  };
}

/** A count is enough; without one, both frequency and duration are needed. What is begun must be finished. */
export function missingNursingActFields(act: FormState): string[] {
  const pairs = [
    ['frequence', 'frequenceIntervalle'],
    ['duree', 'dureeIntervalle'],
  ];
  const isGiven = (name: string) => !!String(act[name] ?? '').trim();
  // Gives the blank halves of a pair when the pair is needed or already begun; an untouched
  // optional pair gives none.
  const lacking = (pair: string[], isNeeded = false) =>
    isNeeded || pair.some(isGiven) ? pair.filter((name) => !isGiven(name)) : [];
  // A wholly blank act is asked only for its count. With count "5" and frequence "2", just
  // `frequenceIntervalle` is missing; without the count, `duree` and `dureeIntervalle` are missing
  // too.
  const needed = ['nombre', ...pairs.flat()].some(isGiven)
    ? pairs.flatMap((pair) => lacking(pair, !isGiven('nombre')))
    : ['nombre'];
  // This check does not depend on the count, and follows the same test as `requiredIf` on the two
  // fields.
  const medicine = ['medicament', 'dosage'].filter((name) => givesMedicine(act) && !isGiven(name));
  return [...needed, ...medicine];
}

/**
 * The pattern is in lower case without accents, so the label is folded first. This constant must
 * stay above `partFields`, which reads it while the module loads.
 */
const givesMedicine = ({ label }: FormState): boolean => medicineActs.test(fold(String(label ?? '')));

const actLabel = text('actForms.label', 'Libellé');
const remarksHint = text(
  'soinsInfirmiersModal.remarquesHint',
  'Par exemple les allergies ou la surveillance souhaitée.',
);

const disclaimerField = (wording: string): Field =>
  flag('disclaimer', text('actForms.disclaimer', 'Imprimer la mention'), {
    initial: true,
    meaning: `The prescription says: ${wording}`,
    note: () => ({ text: text('actForms.disclaimerText', '« {{wording}} »'), values: { wording } }),
  });

/**
 * The names must be keys of `ParamedicalAct`, since the page reads the acts by them. The option
 * values 1 to 3 are what is stored; `periods` and `units` in page.ts turn them into words, so both
 * places must change together.
 */
const partFields: Record<ActPart, Field[]> = {
  rhythm: [
    line('frequence', text('actForms.frequency', 'Fréquence'), { isHalf: true }),
    select('frequenceIntervalle', text('actForms.period', 'Période'), {
      options: [
        { value: '1', label: text('soinsInfirmiersModal.perDay', 'par jour') },
        { value: '2', label: text('soinsInfirmiersModal.perWeek', 'par semaine') },
        { value: '3', label: text('soinsInfirmiersModal.perMonth', 'par mois') },
      ],
    }),
    line('duree', text('actForms.duration', 'Durée'), { isHalf: true }),
    select('dureeIntervalle', text('actForms.unit', 'Intervalle'), {
      options: [
        { value: '1', label: text('soinsInfirmiersModal.days', 'jour(s)') },
        { value: '2', label: text('soinsInfirmiersModal.weeks', 'semaine(s)') },
        { value: '3', label: text('soinsInfirmiersModal.months', 'mois') },
      ],
    }),
  ],
  justification: [area('justification', text('actForms.justification', 'Justification médicale'))],
  pathology: [line('codePathologie', text('actForms.pathology', 'Code pathologie'))],
  medicine: [
    line('medicament', text('soinsInfirmiersModal.medicament', 'Médicament'), {
      requiredIf: givesMedicine,
      isHalf: true,
    }),
    line('dosage', text('soinsInfirmiersModal.dosage', 'Dosage'), { requiredIf: givesMedicine }),
  ],
};
