import { z } from 'zod';
import { editInput } from '../../core/calls/edit.ts';
import * as field from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { requireDatabase } from '../../db/install-id.ts';
import { saveFixedData } from '../fixed-data/fixed-data-operations.ts';
import { byMatricule, byPatient, localTime, optionalText } from '../inputs.ts';
import { patientIdsOf } from '../patient-store.ts';
import { renameTypes } from '../type-names.ts';
import {
  consultations,
  countConsultationData,
  deleteConsultationData,
  getConsultationDataTypes,
  insertConsultationData,
  updateConsultationData,
  updateConsultationDataTypes,
} from './consultations.ts';
import {
  addDraftsToVisit,
  draftKeys,
  draftText,
  listDrafts,
  mergeIntoDraft,
  resetDrafts,
  takeVisitDrafts,
  withoutSavedTexts,
  writeDraft,
  writeDrafts,
} from './drafts.ts';
import {
  addConsultationDataTemplate,
  deleteConsultationDataTemplate,
  listConsultationDataTemplates,
  updateConsultationDataTemplate,
} from './templates.ts';

const needs = 'patients.profile';

const visit = { data: z.record(z.string(), z.unknown()).optional(), createdAt: localTime.nullish() };
/**
 * The drafts that a visit is written from, by type. They go in the same transaction, so that a crash can't bring a saved
 * visit back. What somebody else has typed since stays.
 */
const drafts = z.record(z.string(), z.string());
const template = { consultation_data_type_id: field.rowId, name: field.filled, text: field.text('') };
const typeId = field.whole.nullish();
/** The database in whose record a draft was typed. Any other refuses it. */
const database = field.shortText.optional();

export const consultationOperations = {
  'get-consultation-data-by-patient-id': operation('GET consultation-data/patient/:patientId', {
    needs,
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => consultations.list(db, [patientId]),
  }),
  'get-consultation-data-by-matricule': operation('GET consultation-data/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    run: (identity, { db }) => consultations.list(db, patientIdsOf(db, identity)),
  }),
  'count-consultation-data': operation('GET consultation-data/count', {
    needs: 'user',
    reads: 'record',
    run: (_, { db }) => countConsultationData(db),
  }),
  /** Returns null, and writes nothing, if all texts are blank. */
  'insert-consultation-data': operation('PUT consultation-data/patient/:patientId', {
    needs,
    once: true,
    input: {
      ...byPatient,
      ...visit,
      accidentNr: optionalText,
      accidentDate: localTime.or(z.literal('')).nullish(),
      cnsOrdonnanceId: field.rowId.nullish().catch(null),
      drafts: drafts.optional(),
    },
    run: (input, call) =>
      call.once(() => {
        const { patientId, drafts = {} } = input;
        const data = withoutSavedTexts(call.db, patientId, input.data, drafts);
        const id = insertConsultationData(call, patientId, { ...input, data });
        if (id === null) return null;
        if (input.drafts) takeVisitDrafts(call.db, patientId, data, drafts);
        return { changes: 1, lastInsertRowid: id };
      }),
  }),
  /** `changes` is 0 if the consultation was deleted meanwhile. */
  'update-consultation-data': operation('PUT consultation-data/:id', {
    needs,
    input: { id: field.rowId, ...visit, ...editInput },
    run: ({ id, ...changes }, call) => updateConsultationData(call, id, changes),
  }),
  /** For what was typed on after a visit was stored whose answer got lost. `changes` is 0 if it was deleted meanwhile. */
  'add-drafts-to-consultation-data': operation('POST consultation-data/:id/drafts', {
    needs,
    input: { id: field.rowId, drafts },
    run: ({ id, drafts }, call) => addDraftsToVisit(call, id, drafts),
  }),
  'delete-consultation-data': operation('DELETE consultation-data/:id', {
    needs,
    input: { id: field.rowId },
    run: ({ id }, call) => deleteConsultationData(call, id),
  }),

  'get-consultation-data-types': operation('GET consultation-data/types', {
    needs: 'user',
    reads: 'recordTypes',
    run: (_, { db }) => getConsultationDataTypes(db),
  }),
  'update-consultation-data-types': operation('PUT consultation-data/types', {
    needs: 'settings.access',
    input: {
      data: z.array(
        z.object({
          id: field.rowId,
          name: field.filled,
          position: field.whole.nullable(),
          is_health_parameters: field.flag.nullable(),
          is_main: field.flag.nullable(),
          is_active: field.flag.nullable(),
        }),
      ),
    },
    run: ({ data }, call) => {
      updateConsultationDataTypes(call, data);
      return { success: true };
    },
  }),
  'rename-consultation-data-types': renameTypes(
    'PUT consultation-data/types/names',
    'consultation_data_types',
  ),

  'get-consultation-data-templates': operation('GET consultation-data/templates', {
    needs: 'user',
    reads: ['consultationTemplates', 'recordTypes'],
    run: (_, { db }) => listConsultationDataTemplates(db),
  }),
  'get-consultation-data-templates-by-type': operation('GET consultation-data/templates/type/:typeId', {
    needs: 'user',
    reads: ['consultationTemplates', 'recordTypes'],
    input: { typeId: field.rowId },
    run: ({ typeId }, { db }) => listConsultationDataTemplates(db, typeId),
  }),
  'add-consultation-data-template': operation('POST consultation-data/templates', {
    needs: 'settings.access',
    once: true,
    status: 201,
    input: template,
    run: (input, call) => call.once(() => addConsultationDataTemplate(call, input)),
  }),
  'update-consultation-data-template': operation('PUT consultation-data/templates/:id', {
    needs: 'settings.access',
    input: { id: field.rowId, ...template },
    stored: ({ id }, { db }) => listConsultationDataTemplates(db).find((each) => each.id === id),
    run: ({ id, ...changes }, call) => updateConsultationDataTemplate(call, id, changes),
  }),
  'delete-consultation-data-template': operation('DELETE consultation-data/templates/:id', {
    needs: 'settings.access',
    input: { id: field.rowId },
    run: ({ id }, call) => deleteConsultationDataTemplate(call, id),
  }),

  'get-auto-savings-by-patient-id': operation('GET auto-savings/patient/:patientId', {
    needs,
    // A prescription that was stored takes its drafts along.
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => listDrafts(db, [patientId]),
  }),
  'get-auto-savings-by-matricule': operation('GET auto-savings/by-matricule/:matricule', {
    needs,
    input: byMatricule,
    run: (identity, { db }) => listDrafts(db, patientIdsOf(db, identity)),
  }),
  'update-auto-saving': operation('PUT auto-savings/patient/:patientId', {
    needs,
    others: 'asked',
    input: {
      ...byPatient,
      text: z.union([z.string(), z.array(z.unknown())]).nullish(),
      /** The draft that the text was typed on. The answer is then the merged draft, from which the caller goes on. */
      base: z.string().optional(),
      /** The same for each attempt to send this text. What was merged once may have gone into a visit since. */
      attempt: field.shortText.optional(),
      database,
      consultation_data_type_id: typeId,
      prescription_type_id: typeId,
      fixed_data_type_id: typeId,
    },
    async run(
      { patientId, text, base, attempt, database, fixed_data_type_id, ...typeIds },
      call,
    ): Promise<string | undefined> {
      requireDatabase(call.db, database);
      // Callers of this route expect a fixed-data text to be saved at once.
      if (fixed_data_type_id) {
        if (typeof text === 'string' && text.trim())
          await call.ask(saveFixedData, { patientId, data: [{ fixed_data_type_id, text }] });
        return undefined;
      }
      let merged: string | undefined;
      for (const key of ['consultation_data_type_id', 'prescription_type_id'] as const) {
        const id = typeIds[key];
        if (!id) continue;
        if (base === undefined) writeDraft(call.db, patientId, key, id, text);
        else merged = mergeIntoDraft(call, patientId, key, id, { base, text: draftText(text), attempt });
      }
      return merged;
    },
  }),
  /** Keeps what is being typed in a fixed-data field, without changing the field or adding to its history. */
  'update-fixed-data-draft': operation('PUT auto-savings/patient/:patientId/fixed-data', {
    needs,
    /** `base` is the draft, or else the field's text, that the text was typed on. What others have drafted stays. */
    input: { ...byPatient, typeId: field.rowId, text: z.string(), base: z.string().optional(), database },
    run({ patientId, typeId, text, base, database }, call): void {
      requireDatabase(call.db, database);
      if (base === undefined) writeDraft(call.db, patientId, 'fixed_data_type_id', typeId, text);
      else mergeIntoDraft(call, patientId, 'fixed_data_type_id', typeId, { base, text });
    },
  }),
  'batch-update-auto-savings': operation('PUT auto-savings/patient/:patientId/batch', {
    needs,
    input: {
      ...byPatient,
      data: z
        .object({
          consultationData: z.record(
            z.string(),
            z.object({ text: optionalText, consultation_data_type_id: typeId }),
          ),
          medicationBlocks: z.array(z.unknown()),
          textLines: z.array(z.object({ line_text: z.string() })),
        })
        .partial()
        .nullish(),
    },
    run: ({ patientId, data }, { db }) => writeDrafts(db, patientId, data ?? {}),
  }),
  'reset-auto-savings': operation('POST auto-savings/patient/:patientId/reset', {
    needs,
    input: { ...byPatient, type: field.oneOf(...draftKeys) },
    run: ({ patientId, type }, { db }) => resetDrafts(db, patientId, type),
  }),
};
