import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { defaultTaskSettings } from '#shared/tasks/default-settings.ts';
import { type PracticeTaskSettings, practiceTaskSettings } from '#shared/tasks/settings.ts';
import {
  computePracticeSettingsOp,
  type PracticeSettingsOp,
  type SettingsAuthor,
} from '#shared/tasks/settings-ops.ts';
import { runHooks } from '../core/data/hooks.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { type RefusalCode, refuse } from '../core/refusal.ts';
import { practiceRecord } from '../db/practice-record.ts';
import { readJsonSetting, readSetting } from '../db/settings.ts';
import { mergeFileTypes, renumberFileTypes, typeOfRow } from './file-types.ts';
import { readLabelRows, writeLabelRows } from './label-rows.ts';

const record = practiceRecord<PracticeTaskSettings>({
  key: 'task-settings',
  schema: practiceTaskSettings,
  create(practice) {
    const databases = practice.map(({ db }) => db);
    // A practice that worked without the board switches it on itself.
    const enabled = databases.every((db) => readSetting(db, 'tasksPreexisting') !== '1');
    const settings = mergeFileTypes(defaultTaskSettings({ mark: randomUUID(), enabled }), databases);
    return { ...settings, regiboxTypeRules: earlierTypeRules(settings, databases) };
  },
  merge: (settings, newcomers) =>
    mergeFileTypes(
      settings,
      newcomers.map(({ db }) => db),
    ),
  apply(settings, { doctor, db, copy }) {
    if (copy?.mark !== settings.mark) renumberFileTypes(db, settings.fileTypes);
    writeLabelRows({ doctor, db }, settings.fileTypes);
    runHooks('task-settings-changed', db, { doctor, settings, before: copy });
  },
});

/** The settings that all doctors of the practice share. Refuses while no database's copy can be read. */
export const readTaskSettings = record.read;
/** The same, or nothing. For work that can do without them. */
export const findTaskSettings = record.find;

/** Gives all doctors the document types that an import brought to one of them. */
export const takeInFileTypes = record.rejoin;

/** Changes the settings for all doctors. An impossible change is refused with the given code. */
export function changeTaskSettings(
  data: DoctorData,
  op: PracticeSettingsOp,
  refusal: RefusalCode,
  author?: SettingsAuthor,
): { settings: PracticeTaskSettings; created?: string } {
  let created: string | undefined;
  const settings = record.write(data, (present) => {
    const outcome = computePracticeSettingsOp(present, op, author) ?? refuse(refusal);
    created = outcome.created;
    return outcome.next;
  });
  return { settings, created };
}

/** The rules had copies of their own before there were settings of the practice. */
const earlierRules = z.object({
  version: z.number(),
  rules: z.array(z.object({ uuid: z.guid(), word: z.string(), fileTypeId: z.number() })),
});

function earlierTypeRules({ fileTypes }: PracticeTaskSettings, databases: Database[]) {
  const copies = databases.flatMap((db) => {
    const { data } = earlierRules.safeParse(readJsonSetting(db, 'regibox-type-rules'));
    return data ? { ...data, rows: readLabelRows(db) } : [];
  });
  const newest = copies.sort((one, other) => other.version - one.version)[0];
  return (newest?.rules ?? []).flatMap((rule) => {
    const row = newest!.rows.find(({ id }) => id === rule.fileTypeId);
    const type = row && typeOfRow(fileTypes, row);
    return type ? { ...rule, fileTypeId: type.id } : [];
  });
}
