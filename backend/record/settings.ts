import { isDeepStrictEqual } from 'node:util';
import { carryOver, type Fields, mergeLists } from '#shared/changes.ts';
import { isDietitianDoctor } from '#shared/doctors/specialities.ts';
import { asObject, isObject } from '#shared/json.ts';
import { normalizePatientHeaderDisplay, type PatientHeaderDisplay } from '#shared/records/header-display.ts';
import { defaultHistoryActions, normalizeHistoryActions } from '#shared/records/layout/history-actions.ts';
import { normalizePatientLayout } from '#shared/records/layout/layout.ts';
import {
  parseLayoutNumber,
  positiveLayoutNumber,
  positivePixelNumber,
} from '#shared/records/layout/stored-values.ts';
import { classicTemplate, dietitianTemplate } from '#shared/records/layout/templates.ts';
import { mergeEdit } from '../core/calls/edit.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { readJsonSetting, readSetting, writeSetting } from '../db/settings.ts';
import { firstRecordSettings } from '../db/steps/first-record-settings.ts';
import { getDoctorRow } from '../doctors/doctors.ts';

/** The keys of the record page's settings. All values are JSON. */
const keys = {
  layout: 'patientLayoutConfig',
  historyActions: 'patientHistoryActionsConfig',
  historyActionDisplay: 'patientHistoryActionDisplayConfig',
  headerDisplay: 'patientHeaderDisplay',
  growthChartsMinWidth: 'patient-growth-charts-min-width',
  isShowDemoModeAlert: 'is-show-demo-mode-alert',
  inputDataHight: 'input-data-hight',
  historyIconColors: 'history-icon-colors',
  topCnsCodesLimit: 'settings/top-cns-codes-limit',
  isLayoutTemplateSelected: 'layout-template-selected',
  isDietitianLayoutApplied: 'dietitian-layout-applied',
  bmiFormula: 'bmiFormula',
} as const;
type Name = keyof typeof keys;

/** Everything that shapes the record page, in one answer. `layout` is null when none can be read. */
export function getPatientPageSettings(data: DoctorData) {
  const read = (name: Name) => readJsonSetting(data.db, keys[name]);
  const readObject = (name: Name) => [read(name)].find(isObject) ?? {};
  return {
    layout: normalizePatientLayout(read('layout')),
    historyActions: normalizeHistoryActions(read('historyActions')) ?? defaultHistoryActions,
    historyActionDisplay: readObject('historyActionDisplay'),
    growthChartsMinWidth: growthChartsWidth(read('growthChartsMinWidth')),
    headerDisplay: getPatientHeaderDisplay(data),
    isShowDemoModeAlert: read('isShowDemoModeAlert') === true,
    inputDataHight: positiveLayoutNumber(read('inputDataHight')) ?? 45,
    historyIconColors: readObject('historyIconColors') as Record<string, string>,
    topCnsCodesLimit: parseLayoutNumber(read('topCnsCodesLimit')) ?? 5,
    bmiFormula: getBmiFormula(data.db),
    hasDoctorActivity: activityOrNull(data),
    isLayoutTemplateSelected: read('isLayoutTemplateSelected') === true,
    isDietitianLayoutApplied: read('isDietitianLayoutApplied') === true,
  };
}

/** Narrower charts can't be read, and wider ones don't fit. */
export const growthChartsWidth = (value: unknown): number =>
  Math.min(640, Math.max(150, positivePixelNumber(value) ?? 150));

/** Only the first-use picker needs this, so a damaged table must not take the whole record page with it. */
function activityOrNull({ db }: DoctorData): boolean | null {
  try {
    return hasDoctorActivity(db);
  } catch (error) {
    console.error('[record] the doctor’s activity could not be read:', error);
    return null;
  }
}

export function writeRecordSetting({ db, doctor }: DoctorData, name: Name, value: unknown): void {
  writeSetting(db, doctor, keys[name], JSON.stringify(value));
}

/** A new dietitian starts with the record of her profession. What she has arranged in an earlier database stays. */
export function applyDietitianLayout(data: DoctorData): void {
  const { db } = data;
  const isArranged = (['layout', 'historyActions'] as const).some(
    (name) => !isDeepStrictEqual(readJsonSetting(db, keys[name]), firstRecordSettings[name]),
  );
  if (isDietitianDoctor(getDoctorRow(db)!) && !isArranged && !hasDoctorActivity(db))
    writeDietitianLayout(data);
}

export function writeDietitianLayout(data: DoctorData): void {
  writeRecordSetting(data, 'layout', dietitianTemplate.layout);
  writeRecordSetting(data, 'historyActions', dietitianTemplate.historyActions);
  setPatientHeaderDisplay(data, dietitianTemplate.headerConfig);
  writeRecordSetting(data, 'isDietitianLayoutApplied', true);
}

interface SettingEdit {
  value: object;
  base?: Fields | null;
}

/** Two people's arrangements can't be mixed: whoever changed other columns since gets both to choose from. */
export function setPatientLayout(data: DoctorData, edit: SettingEdit): void {
  data.db.transaction(() => {
    const stored = normalizePatientLayout(readJsonSetting(data.db, keys.layout));
    const { value } = mergeEdit({ value: stored ?? (edit.base ? classicTemplate.layout : null) }, edit);
    if (!value) return;
    const layout = normalizePatientLayout(value) ?? refuse('invalid_input', { field: 'value' });
    writeRecordSetting(data, 'layout', layout);
  });
}

/** For records whose members are chosen one by one: the last choice counts. */
export function changeRecordSetting(
  data: DoctorData,
  name: 'historyActionDisplay' | 'historyIconColors',
  edit: SettingEdit,
): void {
  data.db.transaction(() => {
    const stored = asObject(readJsonSetting(data.db, keys[name]));
    const { value } = mergeEdit({ value: stored }, edit, (_, { mine }) => mine);
    if (value) writeRecordSetting(data, name, value);
  });
}

/** With a `base`, `value` holds only the changed members. What a newer version stored beside them stays. */
export function setHistoryActions(data: DoctorData, edit: SettingEdit): void {
  data.db.transaction(() => {
    const raw = asObject(readJsonSetting(data.db, keys.historyActions));
    const stored = normalizeHistoryActions(raw) ?? defaultHistoryActions;
    const { value } = mergeEdit({ value: stored }, edit, mergeLists);
    if (value) {
      const config = carryOver(raw, stored, normalizeHistoryActions(value)!);
      writeRecordSetting(data, 'historyActions', config);
    }
  });
}

export const getBmiFormula = (db: Database): string | null => readSetting(db, keys.bmiFormula);

/** A record from before the print button existed is completed and written back, once. */
export function getPatientHeaderDisplay(data: DoctorData): PatientHeaderDisplay {
  const stored = readJsonSetting(data.db, keys.headerDisplay);
  if (stored === undefined && readSetting(data.db, keys.headerDisplay)) {
    console.error('Failed to parse patient header display config from settings');
  }
  const display = normalizePatientHeaderDisplay(stored);
  if (isObject(stored) && !('showPrintButton' in stored)) writeRecordSetting(data, 'headerDisplay', display);
  return display;
}

/** Switches that aren't sent keep their stored values. */
export function setPatientHeaderDisplay(data: DoctorData, changes: object): PatientHeaderDisplay {
  const display = normalizePatientHeaderDisplay(changes, getPatientHeaderDisplay(data));
  writeRecordSetting(data, 'headerDisplay', display);
  return display;
}

export interface LayoutHistoryEntry {
  id: number;
  layout_json: string;
  /** UTC. */
  created_at: string;
}

const LAYOUT_HISTORY_LENGTH = 30;

/** Newest first. */
export const getLayoutHistory = (db: Database): LayoutHistoryEntry[] =>
  db.all`SELECT id, layout_json, created_at FROM patient_layout_history ORDER BY id DESC`;

/** A layout is listed once, so that trying out the templates can't push the doctor's own layout off the list. */
export function saveLayoutHistory(db: Database, layoutJson: string): void {
  db.transaction(() => {
    db.run`DELETE FROM patient_layout_history WHERE layout_json = ${layoutJson}`;
    db.run`INSERT INTO patient_layout_history (layout_json) VALUES (${layoutJson})`;
    db.run`
      DELETE FROM patient_layout_history WHERE id NOT IN (
        SELECT id FROM patient_layout_history ORDER BY id DESC LIMIT ${LAYOUT_HISTORY_LENGTH})`;
  });
}

const hasDoctorActivity = (db: Database): boolean =>
  db.value<number>`SELECT EXISTS (SELECT 1 FROM consultation_data) OR EXISTS (SELECT 1 FROM fixed_data)` ===
  1;
