/*
 * Turns one protocol of cnsProtocolCatalogue into a form definition. The exported form has no
 * fields of its own and leaves the choice to formOf through ofType. formOf reads the catalogue
 * entry, fieldsOf translates each catalogued field into zero, one or two form fields, and the
 * request date and, where the protocol asks for it, the kind of request go in front. On saving,
 * the protocol's own answers are grouped under valeurs, and fromData spreads them out again on
 * reading.
 */
import { isObject } from '../../../json.ts';
import { text, verbatim } from '../../../screen-text.ts';
import { area, choice, details, flag, line, measured } from '../../forms/fields.ts';
import type { Field, FormDef, FormState } from '../../forms/form-def.ts';
import { requestDate, requestNoMatricule, unanswered, when, yesNo } from '../../forms/request-fields.ts';
import { cnsProtocolCatalogue, type ProtocolField } from './catalogue.ts';
import { isProtocol, protocolTitleOf } from './titles.ts';

const evolutions = Object.entries({ degrade: 'dégradé', stabilise: 'stabilisé', ameliore: 'amélioré' });

const precisions = {
  precision: { label: details, meaning: 'details' },
  resultats: { label: text('demandeProtocoleCnsModal.resultats', 'Résultats'), meaning: 'results' },
};

const demandeLabel = text('demandeProtocoleCnsModal.demande', 'Type de demande');

const demandeField = choice('demande', demandeLabel, {
  isRequired: true,
  meaning: 'First request (initiale) or extension (prolongation)',
  options: [
    { value: 'initiale', label: text('demandeProtocoleCnsModal.initiale', 'Demande initiale') },
    {
      value: 'prolongation',
      label: text('demandeProtocoleCnsModal.prolongation', 'Demande de prolongation'),
    },
  ],
});

const measures: Record<string, Partial<Field>> = { taille: measured('tai'), poids: measured('poi') };

/**
 * The previous entry is needed because a section makes no field: its label becomes the heading of
 * the field right after it.
 */
function fieldsOf(field: ProtocolField, previous?: ProtocolField): Field[] {
  if (field.type === 'section') return [];
  const { key } = field;
  const label = verbatim(field.label);
  const common = {
    meaning: field.label,
    heading: previous?.type === 'section' ? verbatim(previous.label) : undefined,
  };
  switch (field.type) {
    case 'ouiNon':
      return [yesNo(key, label, common)];
    case 'choix':
      return [
        choice(key, label, {
          ...common,
          options: evolutions.map(([value, name]) => ({ value, label: name })),
          meaning: `${field.label} (${evolutions.map((pair) => pair.join(' = ')).join(', ')})`,
        }),
      ];
    case 'texte': {
      // The number of lignes picks the control: one gives a single line, three give an area with
      // rows [3, 5]. Spreading measures[key] adds nothing when the key is neither taille nor
      // poids.
      const lines = field.lignes.length;
      return lines > 1
        ? [area(key, label, { ...common, rows: [lines, lines + 2] })]
        : [line(key, label, { ...common, ...measures[key] })];
    }
    case 'check': {
      if (!field.precision) return [flag(key, label, common)];
      const asked = precisions[field.precision.kind];
      return [
        flag(key, label, common),
        line(field.precision.key, asked.label, {
          isNested: true,
          shownIf: (state) => state[key],
          meaning: `${field.label}: ${asked.meaning}`,
        }),
      ];
    }
  }
}

function formOf(protocole: string): FormDef | undefined {
  if (!isProtocol(protocole)) return undefined;
  const { demande, needsIndication, fields: defined } = cnsProtocolCatalogue[protocole];
  // At index 0 the previous entry is defined[-1], which is undefined, so the first field gets no
  // heading.
  const fields = defined.flatMap((field, index) => fieldsOf(field, defined[index - 1]));
  const checks = fields.filter(({ type }) => type === 'flag').map(({ name }) => name);
  // A protocol without the demande question has its fields from the start; otherwise they depend
  // on the answer initiale.
  const hasFields = (state: FormState) => !demande || state.demande === 'initiale';
  return {
    title: protocolTitleOf(protocole),
    fields: [requestDate, ...(demande ? [demandeField] : []), ...when(hasFields, fields)],
    fromData: (data) => ({
      ...(isObject(data.valeurs) && data.valeurs),
      demande: data.demande,
      createdAt: data.createdAt,
    }),
    // Whatever is not createdAt or demande lands in valeurs, so a catalogue key with one of those
    // two names would not get there.
    toData: ({ createdAt, demande = '', ...valeurs }) => ({ createdAt, demande, valeurs }),
    problems(state) {
      // An unanswered kind of request is reported alone, since hasFields stays false until
      // initiale is chosen.
      if (demande && !state.demande) return unanswered(state, ['demande'], demandeLabel);
      const lacksIndication = needsIndication && hasFields(state) && !checks.some((name) => state[name]);
      return lacksIndication
        ? unanswered(state, checks, text('requestForms.missingIndication', 'au moins une indication'))
        : [];
    },
    notice: requestNoMatricule,
  };
}

export const form: FormDef = { fields: [], ofType: formOf };
