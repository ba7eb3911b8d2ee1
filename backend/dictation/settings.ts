/*
 * Reads and changes a doctor's choices for AI dictation, which are kept as text in the settings
 * table under one key per choice. A change has to fit the schema of its key, and reading checks
 * the plain choices again with the same lists, so that a stored value which is no longer offered
 * gives way to the default. Models and instructions are JSON objects, of which a change replaces
 * one entry and keeps the others.
 */
import { z } from 'zod';
import {
  type AiDictationSettings,
  instructionPlaces,
  LONGEST_INSTRUCTION,
  speechAddresses,
  speechLanguages,
  speechModels,
} from '#shared/ai/dictation.ts';
import { aiProviders } from '#shared/ai/providers.ts';
import { asObject } from '#shared/json.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { readJsonSetting, readSetting, writeSetting } from '../db/settings.ts';

const language = z.enum(speechLanguages.map(({ code }) => code));
/**
 * Only the Oak model accepts 'auto'; the enhanced one needs a definite language.
 */
const languageOrAuto = z.enum(['auto', ...language.options]);
const address = z.string().trim().pipe(z.enum(speechAddresses));
const provider = z.enum(aiProviders);

/** One changed setting. An instruction of null brings the default back. */
export const settingChange = z.discriminatedUnion('key', [
  z.object({ key: z.literal('smModel'), value: z.enum(speechModels) }),
  z.object({ key: z.literal('smLanguageOak'), value: languageOrAuto }),
  z.object({ key: z.literal('smLanguageEnhanced'), value: language }),
  z.object({ key: z.literal('smDiarization'), value: z.boolean() }),
  z.object({ key: z.literal('smAddress'), value: address }),
  z.object({ key: z.literal('aiProvider'), value: provider }),
  z.object({ key: z.literal('recordAccess'), value: z.boolean() }),
  z.object({
    key: z.literal('aiModel'),
    provider,
    value: z
      .string()
      .trim()
      .regex(/^\S{1,200}$/),
  }),
  z.object({
    key: z.literal('instruction'),
    id: z.string().refine((id) => instructionPlaces.includes(id) || /^\d{1,10}$/.test(id)),
    value: z.string().nullable(),
  }),
]);

/** A setting's key in the table: "aiDictationSmModel". */
const keyOf = (name: keyof AiDictationSettings) => `aiDictation${name[0]!.toUpperCase()}${name.slice(1)}`;

/** Without a choice, a provider's newest model is used. */
const newest = Object.fromEntries(aiProviders.map((each) => [each, 'latest']));

export function readAiDictationSettings(db: Database): AiDictationSettings {
  // A missing row and a value outside the schema both fail to parse, which leaves data undefined
  // and yields the fallback.
  const read = <Value>(name: keyof AiDictationSettings, schema: z.ZodType<Value>, fallback: Value) =>
    schema.safeParse(readSetting(db, keyOf(name))).data ?? fallback;
  // The fallback counts only while the row is missing. Once there is one, '1' is on and other text
  // is off.
  const isOn = (name: keyof AiDictationSettings, fallback: boolean) =>
    (readSetting(db, keyOf(name)) ?? (fallback ? '1' : '0')) === '1';
  return {
    // Visits change between the languages of the country, which only this model follows.
    smModel: read('smModel', z.enum(speechModels), 'oak-1'),
    smLanguageOak: read('smLanguageOak', languageOrAuto, 'auto'),
    smLanguageEnhanced: read('smLanguageEnhanced', language, 'fr'),
    smDiarization: isOn('smDiarization', true),
    smAddress: read('smAddress', address, speechAddresses[0]!),
    aiProvider: read('aiProvider', provider, 'mistral'),
    aiModels: { ...newest, ...readObject(db, 'aiModels') } as AiDictationSettings['aiModels'],
    // The record leaves the practice only if the doctor wants it.
    recordAccess: isOn('recordAccess', false),
    instructions: readObject(db, 'instructions') as Record<string, string>,
  };
}

const readObject = (db: Database, name: 'aiModels' | 'instructions') =>
  asObject(readJsonSetting(db, keyOf(name)));

export function changeAiDictationSetting(
  { db, doctor }: DoctorData,
  change: z.output<typeof settingChange>,
): void {
  const write = (name: keyof AiDictationSettings, value: string) =>
    writeSetting(db, doctor, keyOf(name), value);
  // Models and instructions are read, altered and written back whole, so reading and writing
  // belong in one transaction.
  db.transaction(() => {
    if (change.key === 'aiModel') {
      // With {"mistral":"a"} stored, choosing "b" for another provider keeps the entry for
      // mistral.
      const models = { ...readObject(db, 'aiModels'), [change.provider]: change.value };
      write('aiModels', JSON.stringify(models));
    } else if (change.key === 'instruction') {
      // The entry is taken out first, so that null leaves no key behind and the default applies
      // again.
      const { [change.id]: _, ...others } = readObject(db, 'instructions');
      // A text that is too long is cut to the limit, not refused. An empty text is still stored as
      // the doctor's own.
      const own = change.value === null ? {} : { [change.id]: change.value.slice(0, LONGEST_INSTRUCTION) };
      write('instructions', JSON.stringify({ ...others, ...own }));
    } else if (typeof change.value === 'boolean') write(change.key, change.value ? '1' : '0');
    else write(change.key, change.value);
  });
}
