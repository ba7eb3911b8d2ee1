/*
 * Offers the operations for expiration defaults, search thresholds and template categories. The
 * first two are kept as settings of their own, while categories are rows of a table that the
 * templates point to by template_category_id. Category changes are announced under the name that
 * the category list declares as its read, so open lists can follow them.
 */
import { z } from 'zod';
import { type ExpirationDefaults, normalizeSearchThresholds } from '#shared/prescriptions/settings.ts';
import { type TemplateCategory, templateKinds } from '#shared/prescriptions/templates.ts';
import * as field from '../core/calls/fields.ts';
import { sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { doctorSetting } from '../db/doctor-setting.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';
import { templateTables } from './templates.ts';

/**
 * The schema fixes the shape only: any key is accepted, either field may be missing, and their
 * values aren't checked. Readers can't rely on offsetMonths being a number.
 */
const [getExpirationDefaults, setExpirationDefaults] = doctorSetting<ExpirationDefaults>(
  'document-expiration-defaults',
  z.record(z.string(), z.object({ enabled: z.unknown(), offsetMonths: z.unknown() }).partial()),
  {},
);

const categoriesRoute = 'settings/template-categories-interface-settings';

export const settingsOperations = {
  'get-document-expiration-defaults': getExpirationDefaults,
  'set-document-expiration-defaults': setExpirationDefaults,
  'get-search-thresholds': operation('GET settings/search-thresholds', {
    needs: 'user',
    reads: 'settings',
    // Normalized on reading as well as on writing, so a missing or older stored value also comes
    // out in the current form.
    run: (_, { db }) => normalizeSearchThresholds(readJsonSetting(db, 'search-thresholds')),
  }),
  'set-search-thresholds': operation('PUT settings/search-thresholds', {
    needs: 'settings.access',
    input: { value: z.record(z.string(), z.unknown()) },
    run: ({ value }, { db, doctor }) =>
      writeSetting(db, doctor, 'search-thresholds', JSON.stringify(normalizeSearchThresholds(value))),
  }),
  'get-template-categories': operation(`GET ${categoriesRoute}`, {
    needs: 'user',
    reads: 'prescriptionTemplates',
    run: (_, { db }) =>
      db.all<TemplateCategory>`SELECT * FROM settings_interface_template_categories ORDER BY id`,
  }),
  'save-template-category': operation(`PUT ${categoriesRoute}`, {
    needs: 'settings.access',
    input: {
      id: field.rowId.nullish(),
      template_type_id: z.number().int().min(0).max(2).optional(),
      name: z.string().trim().max(5).optional(),
      icon: field.shortText.nullish(),
      color: field.shortText.nullish(),
    },
    /** Adds a category, or changes the fields that are given. Returns its id. */
    run({ id, ...changes }, { db, doctor }) {
      // Without an id the comparison matches no row, so stored is undefined and adds nothing to
      // the merge below.
      const stored = db.get<TemplateCategory>`SELECT * FROM settings_interface_template_categories WHERE id = ${id}`;
      // The given fields win over the stored ones. For a stored category, sending only a name
      // keeps its icon and color, while an icon sent as null clears it.
      const { template_type_id, name, icon, color } = { ...stored, ...changes };
      // REPLACE swaps the whole row, so every column has to be written, including the unchanged
      // ones.
      const saved = db.run`REPLACE INTO settings_interface_template_categories (id, template_type_id, name, icon, color)
        VALUES (${id}, ${template_type_id}, ${name}, ${icon}, ${color})`;
      announce('prescriptionTemplates', doctor);
      return saved.id;
    },
  }),
  'delete-template-category': operation(`DELETE ${categoriesRoute}/:id`, {
    needs: 'settings.access',
    input: { id: field.rowId },
    run: ({ id }, { db, doctor }) =>
      db.transaction(() => {
        // The templates themselves stay and only lose their category. They are released before the
        // category is deleted, in the same transaction, so none is left pointing to a missing row.
        for (const kind of templateKinds) {
          db.run`UPDATE ${sql.named(templateTables[kind].table)} SET template_category_id = NULL
            WHERE template_category_id = ${id}`;
        }
        db.run`DELETE FROM settings_interface_template_categories WHERE id = ${id}`;
        announce('prescriptionTemplates', doctor);
      }),
  }),
};
