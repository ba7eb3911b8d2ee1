/*
 * Defines the entry form for a physiotherapy prescription and its translation to and from the
 * stored row. The chosen types decide which further fields are shown. `unpack` and `write` mirror
 * each other: the row holds positions and a JSON list where the form holds names and
 * comma-separated text. `derive` keeps the type of prescription and the act consistent, since the
 * assessment appears in both.
 */
import { text } from '../../../screen-text.ts';
import { choice, day, expiry, flag, line, notPrinted, select, wholeNumber } from '../../forms/fields.ts';
import type { FormDef, FormState } from '../../forms/form-def.ts';
import { accident, prescribedOn, remarks, tickAccident } from '../../forms/prescription-fields.ts';
import { bodyPartsOf, hasCount, prescriptionTypes, treatments, treatmentTypes } from './model.ts';

/**
 * False only for ZB10, so the number and rhythm of sessions are hidden for an assessment.
 */
const isCounted = (state: FormState) => hasCount(state.treatmentType);

export const form: FormDef = {
  fields: [
    choice('typeOrdonnance', text('kineModal.typeOrdonnance', 'Type d’ordonnance'), {
      initial: 'new-treatment',
      note: notPrinted,
      options: [
        { value: 'new-treatment', label: text('kineModal.newTreatment', 'Nouveau traitement') },
        { value: 'zb10', label: text('kineModal.zb10', 'Bilan (ZB10)') },
        { value: 'extension', label: text('certificateScolareModal.prolongation', 'Prolongation') },
      ],
    }),
    choice('typeTraitement', text('kineModal.typeTraitement', 'Type de traitement'), {
      initial: 'common-pathology',
      options: [
        { value: 'common-pathology', label: text('kineModal.common', 'Pathologie courante') },
        { value: 'heavy-pathology', label: text('kineModal.heavy', 'Pathologie lourde') },
        { value: 'post-surgery', label: text('kineModal.postSurgery', 'Après une intervention') },
      ],
    }),
    line('pathologie', text('actForms.pathology', 'Code pathologie'), {
      shownIf: (state) => state.typeTraitement === 'heavy-pathology',
      isRequired: true,
    }),
    day('dateIntervention', text('prescriptionForms.surgeryDate', 'Date de l’intervention'), {
      shownIf: (state) => state.typeTraitement === 'post-surgery',
      means: 'lastOrSoon',
    }),
    select('treatmentType', text('kineModal.treatment', 'Acte'), {
      sentAs: 'traitement',
      initial: 'ZK10',
      isRequired: true,
      options: Object.entries(treatments).map(([value, label]) => ({ value, label: `${value} – ${label}` })),
    }),
    line('partieDuCorps', text('kineModal.bodyPart', 'Partie du corps'), {
      sentAs: 'zk10BodyPart',
      // ZK10 takes one body part and ZK11 a list. They are separate fields with separate columns,
      // and the other acts show neither.
      shownIf: (state) => state.treatmentType === 'ZK10',
    }),
    line('partiesDuCorps', text('kineModal.bodyParts', 'Parties du corps, séparées par des virgules'), {
      shownIf: (state) => state.treatmentType === 'ZK11',
    }),
    line('nombre', text('kineModal.sessions', 'Séances'), {
      sentAs: 'number',
      format: wholeNumber,
      shownIf: isCounted,
      isRequired: true,
      isHalf: true,
    }),
    line('seances', text('kineModal.perWeek', 'Par semaine'), { sentAs: 'frequency', shownIf: isCounted }),
    flag('ZD10', text('kineModal.atHome', 'Traitement à domicile (ZD10)'), { sentAs: 'travelExpenses' }),
    flag('summaryRequest', text('kineModal.summary', 'Fiche de synthèse'), { sentAs: 'requestReport' }),
    ...accident,
    remarks(),
    { ...prescribedOn, isHalf: true },
    expiry,
  ],
  // Positions count from 1, so a stored 2 reads index 1, 'zb10'. Null or 0 reads index -1 and
  // gives ''. The body parts fall back to 'C12' only if the column holds no list; a stored empty
  // list stays empty.
  unpack(row) {
    // Decides the defaults below. A stored number of 0 is kept because of `??`, while an empty
    // frequency is replaced because of `||`: for ZB10 it becomes '2'.
    const isAssessment = !hasCount(row.traitement);
    return {
      typeOrdonnance: prescriptionTypes[Number(row.type_ordonnance) - 1] ?? '',
      typeTraitement: treatmentTypes[Number(row.type_traitement) - 1] ?? '',
      partiesDuCorps: (bodyPartsOf(row.zk11_body_parts) ?? ['C12']).join(', '),
      nombre: row.number ?? (isAssessment ? 8 : 0),
      seances: row.frequency || (isAssessment ? '2' : ''),
    };
  },
  read: (_, state) => tickAccident(state),
  // 'extension' is at index 2 and is sent as 3. An unknown name gives 0, which `unpack` reads back
  // as ''. The body parts 'C12, , C13' are sent as ["C12","C13"], without the blank entry.
  write: (state) => ({
    typeOrdonnance: prescriptionTypes.indexOf(String(state.typeOrdonnance)) + 1,
    typeTraitement: treatmentTypes.indexOf(String(state.typeTraitement)) + 1,
    zk11BodyParts: JSON.stringify(
      String(state.partiesDuCorps)
        .split(',')
        .map((part) => part.trim())
        .filter(Boolean),
    ),
  }),
  // The assessment is both a type of prescription and an act, so each follows the other.
  derive(next, previous): FormState {
    const [isType, isAct] = [next.typeOrdonnance === 'zb10', next.treatmentType === 'ZB10'];
    // Both or neither say assessment, so there is nothing to align. This also ends the exchange
    // once one side has followed the other.
    if (isType === isAct) return {};
    // The type was changed, so the act follows. Going from 'zb10' to 'extension' replaces ZB10
    // with ZK10. This test comes first, so the type wins if both changed.
    if (next.typeOrdonnance !== previous.typeOrdonnance) return { treatmentType: isType ? 'ZB10' : 'ZK10' };
    // The act was changed, so the type follows. Going from ZB10 to ZK14 turns 'zb10' into
    // 'new-treatment'.
    if (next.treatmentType !== previous.treatmentType)
      return { typeOrdonnance: isAct ? 'zb10' : 'new-treatment' };
    // Neither was changed, so a mismatch that was already there is left alone.
    return {};
  },
};
