import { z } from 'zod';
import { normalizeMobileDocumentSettings } from '#shared/files/mobile-categories.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

const KEY = 'settings/patient-mobile-documents';

export const mobileCategoryOperations = {
  'get-patient-mobile-documents': operation(`GET ${KEY}`, {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => normalizeMobileDocumentSettings(readJsonSetting(db, KEY)),
  }),

  'set-patient-mobile-documents': operation(`PUT ${KEY}`, {
    needs: 'settings.access',
    input: { value: z.record(z.string(), z.unknown()) },
    run({ value }, { db, doctor }) {
      const settings = normalizeMobileDocumentSettings(value);
      writeSetting(db, doctor, KEY, JSON.stringify(settings));
      return settings;
    },
  }),
};
