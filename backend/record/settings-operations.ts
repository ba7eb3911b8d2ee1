/*
 * Binds HTTP routes for the record page's settings to the functions of settings.ts: an entry names
 * the right it needs, checks the shape of its input and hands on the call or its database. Entries
 * that spread `editInput` accept a `base`, so their edits can be merged with what is stored
 * meanwhile. Whether a merged layout can be read is decided in settings.ts, inside the transaction
 * that stores it.
 */
import { z } from 'zod';
import { parseStoredLayout } from '#shared/records/layout/layout.ts';
import { editInput } from '../core/calls/edit.ts';
import { operation } from '../core/operation.ts';
import {
  changeRecordSetting,
  getLayoutHistory,
  getPatientHeaderDisplay,
  getPatientPageSettings,
  growthChartsWidth,
  saveLayoutHistory,
  setHistoryActions,
  setPatientHeaderDisplay,
  setPatientLayout,
  writeRecordSetting,
} from './settings.ts';

/**
 * Tests only that the value is an object and passes it on with its members as they came. An edit
 * with a `base` may hold just some members, so a full check has to wait for the merge.
 */
const anyObject = z.custom<object>((value) => z.looseObject({}).safeParse(value).success);

export const recordSettingsOperations = {
  'get-patient-page-settings': operation('GET settings/patient-page', {
    needs: 'user',
    reads: 'settings',
    run: (_, call) => getPatientPageSettings(call),
  }),
  'set-patient-layout': operation('PUT settings/patient-layout', {
    needs: 'settings.access',
    input: { value: anyObject, ...editInput },
    run: (edit, call) => setPatientLayout(call, edit),
  }),
  'set-layout-template-selected': operation('POST settings/set-layout-template-selected', {
    needs: 'settings.access',
    run: (_, call) => writeRecordSetting(call, 'isLayoutTemplateSelected', true),
  }),
  'get-layout-history': operation('GET settings/layout-history', {
    needs: 'settings.access',
    run: (_, { db }) => getLayoutHistory(db),
  }),
  'save-layout-history': operation('POST settings/layout-history', {
    needs: 'settings.access',
    input: { layoutJson: z.string().refine((json) => parseStoredLayout(json) !== null) },
    // The text is stored as sent, and duplicates are found by comparing it, so the same layout
    // with other spacing becomes a second entry.
    run: ({ layoutJson }, { db }) => saveLayoutHistory(db, layoutJson),
  }),
  'set-patient-history-actions': operation('PUT settings/patient-history-actions', {
    needs: 'settings.access',
    input: { value: anyObject, ...editInput },
    run: (edit, call) => setHistoryActions(call, edit),
  }),
  // Forms are switched between panel and dialog on the record page itself, by whoever works there.
  'set-patient-history-action-display': operation('PUT settings/patient-history-action-display', {
    needs: 'patients.profile',
    input: { value: anyObject, ...editInput },
    run: (edit, call) => changeRecordSetting(call, 'historyActionDisplay', edit),
  }),
  'set-history-icon-colors': operation('PUT settings/history-icon-colors', {
    needs: 'settings.access',
    /** By kind of file. With a `base`, null takes a colour away. */
    input: {
      value: z.record(
        z.string(),
        z
          .string()
          .regex(/^#[\da-f]{6}$/i)
          .nullable(),
      ),
      ...editInput,
    },
    run: (edit, call) => changeRecordSetting(call, 'historyIconColors', edit),
  }),
  'set-patient-growth-charts-min-width': operation('PUT settings/patient-growth-charts-min-width', {
    needs: 'settings.access',
    input: { value: z.number() },
    // The width is clamped before it is stored: 900 becomes 640, and 100 becomes 150.
    run: ({ value }, call) => writeRecordSetting(call, 'growthChartsMinWidth', growthChartsWidth(value)),
  }),
  'get-patient-header-display': operation('GET settings/patient-header-display', {
    needs: 'user',
    reads: 'settings',
    // This GET can write: a stored record without `showPrintButton` is completed and saved.
    run: (_, call) => getPatientHeaderDisplay(call),
  }),
  'set-patient-header-display': operation('PUT settings/patient-header-display', {
    needs: 'settings.access',
    input: { value: anyObject },
    // Needs no `base`, because switches that are missing from `value` are filled from the stored
    // record.
    run: ({ value }, call) => setPatientHeaderDisplay(call, value),
  }),
};
