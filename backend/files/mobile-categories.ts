/*
 * Keeps the choice of document kinds for the patient's app as one JSON setting in the database.
 * The value is normalized both when it is read and before it is written, which is why the input
 * may be any record.
 */
import { z } from 'zod';
import {
  type MobileDocumentCategory,
  normalizeMobileDocumentSettings,
} from '#shared/files/mobile-categories.ts';
import type { Database } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

/**
 * This is the path of both operations too, so changing it would also move them and leave the
 * stored choice behind.
 */
const KEY = 'settings/patient-mobile-documents';

const readSettings = (db: Database) => normalizeMobileDocumentSettings(readJsonSetting(db, KEY));

/** Whether new documents of this kind go to the patient's app. */
export const isMobileDocumentCategoryShared = (db: Database, category: MobileDocumentCategory): boolean =>
  readSettings(db)[category];

export const mobileCategoryOperations = {
  'get-patient-mobile-documents': operation(`GET ${KEY}`, {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => readSettings(db),
  }),

  'set-patient-mobile-documents': operation(`PUT ${KEY}`, {
    needs: 'settings.access',
    input: { value: z.record(z.string(), z.unknown()) },
    run({ value }, { db, doctor }) {
      // The caller gets back what was stored, which may differ from what it sent.
      const settings = normalizeMobileDocumentSettings(value);
      writeSetting(db, doctor, KEY, JSON.stringify(settings));
      return settings;
    },
  }),
};
