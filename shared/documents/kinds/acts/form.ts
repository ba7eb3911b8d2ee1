import { text } from '../../../screen-text.ts';
import { area, digits, expiry, flag, line, select } from '../../forms/fields.ts';
import type { Field, FormDef, FormState, Problem } from '../../forms/form-def.ts';
import { count, prescribedOn, remarks, toFill } from '../../forms/prescription-fields.ts';
import { type ActKind, type ActMember, type ActPart, actMembers, actsOf } from './members.ts';

/** The form of a prescription of acts: a card for each act that the code picker adds. */
export function formOf(kind: ActKind): { form: FormDef } {
  const { acts, parts, disclaimer }: ActMember = actMembers[kind];
  const closing = [
    ...(disclaimer ? [disclaimerField(disclaimer)] : []),
    remarks(),
    { ...prescribedOn, isHalf: true },
    expiry,
  ];
  // An older row without a value shows the disclaimer, as its page does.
  const read: FormDef['read'] = (row): FormState => (disclaimer ? { disclaimer: row.disclaimer !== 0 } : {});
  if ('fixed' in acts) {
    return { form: { title: `01 — ${acts.fixed.code} : ${acts.fixed.label}`, fields: closing, read } };
  }
  // A nurse's act may have a frequency and a duration in place of a count.
  const isNursing = parts.includes('medicine');
  const fields: Field[] = [
    { name: 'code', type: 'hidden', label: actLabel },
    line('label', actLabel, { isRequired: true }),
    line('nombre', count, { clean: digits(3), ...(!isNursing && { initial: '1', isRequired: true }) }),
    ...parts.flatMap((part) => partFields[part]),
  ];
  const list: Field = {
    name: 'actes',
    type: 'list',
    label: text('actForms.act', 'Acte {{number}}'),
    item: {
      fields,
      acts,
      add: text('actForms.add', 'Ajouter un acte'),
      remove: text('actForms.remove', 'Retirer l’acte {{number}}'),
    },
  };
  const linesOf = (state: FormState) => state.actes as FormState[];
  return {
    form: {
      fields: [list, ...closing],
      unpack: (row) => ({ actes: actsOf(row.actes) }),
      read,
      write: (state) => ({
        actes: JSON.stringify(
          linesOf(state).map((act) => (isNursing ? act : { ...act, nombre: Number(act.nombre) })),
        ),
      }),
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
  const lacking = (pair: string[], isNeeded = false) =>
    isNeeded || pair.some(isGiven) ? pair.filter((name) => !isGiven(name)) : [];
  const amount = ['nombre', ...pairs.flat()].some(isGiven)
    ? pairs.flatMap((pair) => lacking(pair, !isGiven('nombre')))
    : ['nombre'];
  return [...amount, ...lacking(['medicament', 'dosage'])];
}

const actLabel = text('actForms.label', 'Libellé');

const disclaimerField = (wording: string): Field =>
  flag('disclaimer', text('actForms.disclaimer', 'Imprimer la mention'), {
    initial: true,
    meaning: `The prescription says: ${wording}`,
    note: () => ({ text: text('actForms.disclaimerText', '« {{wording}} »'), values: { wording } }),
  });

const partFields: Record<ActPart, Field[]> = {
  rhythm: [
    line('frequence', text('actForms.frequency', 'Fréquence'), { clean: digits(3), isHalf: true }),
    select('frequenceIntervalle', text('actForms.period', 'Période'), {
      options: [
        { value: '1', label: text('soinsInfirmiersModal.perDay', 'par jour') },
        { value: '2', label: text('soinsInfirmiersModal.perWeek', 'par semaine') },
        { value: '3', label: text('soinsInfirmiersModal.perMonth', 'par mois') },
      ],
    }),
    line('duree', text('actForms.duration', 'Durée'), { clean: digits(3), isHalf: true }),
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
    line('medicament', text('soinsInfirmiersModal.medicament', 'Médicament'), { isHalf: true }),
    line('dosage', text('soinsInfirmiersModal.dosage', 'Dosage')),
  ],
};
