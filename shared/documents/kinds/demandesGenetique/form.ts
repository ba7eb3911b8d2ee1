/*
 * Turns the genetics catalogue into form fields and translates between the flat state those fields
 * edit and the compact record that is stored. In the state, each catalogue item has its own
 * boolean, text and answer entries; in the record, ticks and yes/no answers become codes in
 * `coches`, and typed texts go into `textes`. `fromData` and `toData` are inverse walks over the
 * same item and text-key lists, so a naming change in one must be made in the other and in the
 * field builder. The fixed fields before and after the catalogue keep their own names on both
 * sides.
 */
import { asArray, isObject } from '../../../json.ts';
import { text, verbatim } from '../../../screen-text.ts';
import { area, details, flag, line } from '../../forms/fields.ts';
import type { Field, FormDef } from '../../forms/form-def.ts';
import {
  clearable,
  printedDayField,
  requestDate,
  unanswered,
  when,
  yesNo,
} from '../../forms/request-fields.ts';
import { samplingFields } from '../sample-fields.ts';
import { type GeneticsItem, geneticsAnalyses, geneticsCatalogue, geneticsIndications } from './catalogue.ts';

/**
 * Kept as a string because the doctor's specialty is passed through String() before the
 * comparison, so 16 and '16' both match.
 */
const MEDICAL_GENETICS = '16';

/**
 * The form, `toData` and the printed page all read this list, so a field added here is shown,
 * stored under its own name and printed without further wiring.
 */
export const headFields: readonly Field[] = [
  requestDate,
  ...samplingFields(false),
  printedDayField('dateEnvoi', text('demandeGenetiqueModal.dateEnvoi', 'Date d’envoi'), {
    means: 'lastOrSoon',
    isFresh: true,
  }),
  flag('sangPeripherique', text('demandeGenetiqueModal.sangPeripherique', 'Sang périphérique'), {
    meaning: 'Sample: peripheral blood',
  }),
  line('nombreTubes', text('demandeGenetiqueModal.nombreTubes', 'Nombre de tubes'), {
    isNested: true,
    shownIf: (state) => state.sangPeripherique,
    meaning: 'Number of tubes',
  }),
  flag('autrePrelevement', text('demandeGenetiqueModal.autrePrelevement', 'Autre prélèvement'), {
    meaning: 'Sample: other',
  }),
  line('autrePrelevementPreciser', details, {
    isNested: true,
    shownIf: (state) => state.autrePrelevement,
    meaning: 'The other sample',
  }),
  line('copieA', text('pathologyForms.copiesPour', 'Copies du résultat pour'), {
    meaning: 'Copy of the result to (other doctors)',
  }),
  yesNo('affilieCns', text('demandeGenetiqueModal.affilieCns', 'Affilié à la CNS')),
  flag('urgenceGrossesse', text('demandeAnapathDermatoModal.ctxMelGrossesse', 'Grossesse'), {
    heading: text('demandeGenetiqueModal.urgence', 'Urgence'),
    isHalf: true,
    isPassing: true,
    meaning: 'Urgent: pregnancy',
  }),
  flag('urgenceNouveauNe', text('demandeGenetiqueModal.urgenceNouveauNe', 'Nouveau-né'), {
    meaning: 'Urgent: newborn',
  }),
  flag('urgenceAutre', text('demandeGenetiqueModal.urgenceAutre', 'Autre raison'), {
    meaning: 'Urgent: other reason',
  }),
  line('urgenceAutrePreciser', details, {
    isNested: true,
    shownIf: (state) => state.urgenceAutre,
    meaning: 'The other reason for urgency',
  }),
  clearable('statutPatient', text('demandeGenetiqueModal.statutPatient', 'Le patient est'), {
    heading: text('demandeGenetiqueModal.famille', 'Contexte familial'),
    meaning: 'The patient is the index case (casIndex) or a relative of one (apparente)',
    options: [
      { value: 'casIndex', label: text('demandeGenetiqueModal.casIndex', 'cas index') },
      { value: 'apparente', label: text('demandeGenetiqueModal.apparente', 'apparenté') },
    ],
  }),
  line('nomCasIndex', text('demandeGenetiqueModal.nomCasIndex', 'Nom du cas index'), {
    isNested: true,
    // Compares with the stored option value, which has no accent, and not with the label «
    // apparenté ».
    shownIf: (state) => state.statutPatient === 'apparente',
    meaning: 'Name of the index case',
  }),
  ...when(
    (state) => state.statutPatient === 'apparente',
    [
      clearable('lienCasIndex', text('demandeGenetiqueModal.lienCasIndex', 'Lien de parenté'), {
        isNested: true,
        meaning:
          'Relation to the index case: father (pere), mother (mere), brother or sister (frereSoeur), other (autre)',
        options: [
          { value: 'pere', label: text('demandeGenetiqueModal.pere', 'père') },
          { value: 'mere', label: text('demandeGenetiqueModal.mere', 'mère') },
          { value: 'frereSoeur', label: text('demandeGenetiqueModal.frereSoeur', 'frère ou sœur') },
          { value: 'autre', label: text('demandeGenetiqueModal.autre', 'autre') },
        ],
      }),
      line('lienAutrePreciser', details, {
        isNested: true,
        shownIf: (state) => state.lienCasIndex === 'autre',
        meaning: 'The other relation to the index case',
      }),
    ],
  ),
  yesNo('symptomatique', text('demandeGenetiqueModal.symptomatique', 'Patient symptomatique'), {
    meaning: 'The patient has symptoms',
  }),
  flag(
    'mutationsConnues',
    text('demandeGenetiqueModal.mutationsConnues', 'Mutations connues dans la famille'),
    { meaning: 'Mutations are known in the family' },
  ),
  flag('extractionAdn', text('demandeGenetiqueModal.extractionAdn', 'Extraction d’ADN'), {
    meaning: 'DNA extraction',
  }),
];

/**
 * `autresIndication` also counts as an indication: text here lets a request through `problems`
 * when no catalogue indication is ticked.
 */
export const otherFields: readonly Field[] = [
  area('autresIndication', text('demandeGenetiqueModal.autresIndication', 'Autres indications'), {
    heading: text('demandeGenetiqueModal.autres', 'Hors catalogue'),
    meaning: 'Other indications',
  }),
  area('autresAnalyse', text('demandeGenetiqueModal.autresAnalyse', 'Autres analyses'), {
    meaning: 'Other analyses requested',
  }),
];

/** An item's tick, then what it asks for. A text's field is named as its key followed by "Texte". */
function fieldsOf(item: GeneticsItem, isNested = false): Field[] {
  // `detail` reuses the item's own key while each of `values` brings its own, so an item `a` with
  // a detail and a value `b` gives the fields `a`, `aTexte` and `bTexte`. Both texts depend on the
  // tick of `a`; the yes/no field `aReponse` has no such condition. Without a note, the options
  // are joined as the note, for example "x / y". Children follow their parent in the same flat
  // list, and deeper levels get the same single nesting flag.
  const { key, label, detail, values = [], ouiNon, children = [], options, isPassing } = item;
  const note = item.note ?? options?.join(' / ');
  const texts = [...(detail ? [{ key, label: detail }] : []), ...values];
  const remark = note ? { text: verbatim(note) } : undefined;
  return [
    flag(key, verbatim(label), { isNested, isPassing, note: () => remark }),
    ...texts.map((each) =>
      line(`${each.key}Texte`, verbatim(each.label), { isNested: true, shownIf: (state) => state[key] }),
    ),
    ...(ouiNon ? [yesNo(`${key}Reponse`, verbatim(ouiNon.label), { isNested: true })] : []),
    ...children.flatMap((child) => fieldsOf(child, true)),
  ];
}

/**
 * Only the first field carries the heading, so an empty list yields no heading at all. The arrow
 * around `fieldsOf` matters: passed directly to flatMap, it would receive the array index as
 * `isNested`.
 */
const listed = (heading: string, items: GeneticsItem[]) =>
  items
    .flatMap((item) => fieldsOf(item))
    .map((field, index) => (index ? field : { ...field, heading: verbatim(heading) }));

/**
 * The two halves of a section stay apart because the page prints them side by side, while the form
 * flattens them one after the other.
 */
export const catalogueFields = geneticsCatalogue.map(({ title, indications, analyses }) => ({
  indications: listed(`${title} : indications`, indications),
  analyses: listed(`${title} : analyses`, analyses),
}));

/**
 * Loading and saving walk this list without descending into `children`, so a child's tick is
 * stored only if these lists contain the child itself. Its order also fixes the order of the codes
 * in `coches`.
 */
const items = [...geneticsIndications, ...geneticsAnalyses];
/**
 * These are the keys of `textes`, without the "Texte" suffix used in the state. They must match
 * the keys `fieldsOf` builds text fields from, or a typed text would not be saved.
 */
const textKeys = items.flatMap(({ key, detail, values = [] }) => [
  ...(detail ? [key] : []),
  ...values.map((value) => value.key),
]);

export const form: FormDef = {
  fields: [
    ...headFields,
    ...catalogueFields.flatMap((section) => [...section.indications, ...section.analyses]),
    ...otherFields,
  ],
  // Starts from a shallow copy, so the fixed fields pass through under their own names and the
  // caller's object is not changed. If `textes` is not an object, every catalogue text starts
  // undefined.
  fromData(data) {
    const ticked = new Set(asArray(data.coches));
    const texts = isObject(data.textes) ? data.textes : {};
    const values = { ...data };
    for (const { key, ouiNon } of items) {
      values[key] = ticked.has(key);
      // If both codes are present, yes wins; if neither is, the answer is false, which `toData`
      // treats as unanswered.
      if (ouiNon) values[`${key}Reponse`] = ticked.has(ouiNon.oui) ? 'oui' : ticked.has(ouiNon.non) && 'non';
    }
    for (const key of textKeys) values[`${key}Texte`] = texts[key];
    return values;
  },
  // An item ticked and answered yes adds two codes, its key and then `ouiNon.oui`. The answer's
  // code is added even when the item itself is not ticked. Empty texts are filtered out, so
  // `textes` holds just what was typed.
  toData: (state) => ({
    ...Object.fromEntries([...headFields, ...otherFields].map(({ name }) => [name, state[name]])),
    coches: items.flatMap(({ key, ouiNon }) => {
      const answer = state[`${key}Reponse`] as 'oui' | 'non' | '';
      return [...(state[key] ? [key] : []), ...(ouiNon && answer ? [ouiNon[answer]] : [])];
    }),
    textes: Object.fromEntries(
      textKeys.map((key) => [key, state[`${key}Texte`]]).filter(([, typed]) => typed),
    ),
  }),
  // Ticked analyses do not satisfy this check; it takes a ticked indication or the free-text one.
  problems: (state) =>
    geneticsIndications.some(({ key }) => state[key])
      ? []
      : unanswered(
          state,
          ['autresIndication'],
          text('requestForms.missingIndication', 'au moins une indication'),
        ),
  // An unanswered symptom question gives no warning. A missing doctor does once the answer is no,
  // since String(undefined) differs from the code.
  warning: (state, { doctor }) =>
    state.symptomatique === 'non' && String(doctor?.specialty_v2) !== MEDICAL_GENETICS
      ? text(
          'demandeGenetiqueModal.asymptomatic',
          'Le patient n’a pas de symptômes et votre spécialité n’est pas la médecine génétique : vérifiez que le laboratoire accepte la demande.',
        )
      : undefined,
};
