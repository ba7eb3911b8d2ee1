/*
 * Serves the HTML of the print templates and stores edits to it. Text comes from two places:
 * shipped files, found through one list of names, and rows of template_history, to which a save or
 * a restore adds and which nothing here updates or deletes. templateInUse joins the two, while the
 * operations return either a shipped file or stored versions. Both writing operations check or
 * compare first and then insert through addVersion, within one transaction.
 */
import { z } from 'zod';
import * as field from '../core/calls/fields.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { readTemplate } from '../db/steps/makers.ts';

/* The practice's editable print templates. A save adds a version, and the newest one is in use. */

const shippedFiles: Record<string, string> = {
  'facture-pid': 'facture-pid',
  'facture-classique': 'facture-classique',
  rappel1: 'rappel1',
  rappel2: 'rappel2',
  tribunal: 'tribunal',
  'devis-prothèse-dentaire': 'devis-prothese-dentaire',
  'ordonnance-medicale': 'ordonnance-medicale',
  kinésithérapie: 'kinesitherapie',
  lettre: 'lettre',
};
/** Empty for a template of the practice's own. */
export const shippedHtml = (name: string): string =>
  Object.hasOwn(shippedFiles, name) ? readTemplate(`templates/${shippedFiles[name]}.html`) : '';

/**
 * The id settles the order of versions with the same updated_at. The history and latestHtml share
 * this order, so the first row of the history is the version in use.
 */
const newestFirst = sql`ORDER BY updated_at DESC, id DESC`;
const latestHtml = (db: Database, name: string) =>
  db.value<string>`SELECT html FROM template_history WHERE template_name = ${name} ${newestFirst} LIMIT 1`;

/**
 * Without a stored version, or with an empty one, the shipped text is used. The texts are
 * compared, not the rows, so isEdited is false again after a restore, although the history has
 * grown.
 */
export function templateInUse(db: Database, name: string): { html: string; isEdited: boolean } {
  const shipped = shippedHtml(name);
  const html = latestHtml(db, name) || shipped;
  return { html, isEdited: html !== shipped };
}

function addVersion({ db, doctor }: DoctorData, name: string, html: string): number {
  announce('documentTemplates', doctor);
  return db.run`INSERT INTO template_history (template_name, html) VALUES (${name}, ${html})`.id;
}

const reads = 'documentTemplates';
const byName = { name: field.shortText };

/** For other programs, which ask for a template by its file's name. */
const shippedTemplate = {
  needs: 'user',
  input: byName,
  // Looks among the file names, not the template names: "kinesitherapie" is found and
  // "kinésithérapie" is refused. Only a listed name gets into the path.
  run: ({ name }: { name: string }) => ({
    html: Object.values(shippedFiles).includes(name)
      ? readTemplate(`templates/${name}.html`)
      : refuse('not_found'),
  }),
} as const;

export const templateOperations = {
  'get-shipped-template': operation('GET html/:name', shippedTemplate),
  'get-shipped-template-v2': operation('GET html/v2/:name', shippedTemplate),
  'get-templates': operation('GET templates', {
    needs: 'user',
    run: (_, { db }) =>
      db.all<{ name: string; type: string }>`SELECT name, type FROM templates ORDER BY name`,
  }),
  'get-template-latest': operation('GET templates/:name/latest', {
    needs: 'user',
    reads,
    input: byName,
    run: ({ name }, { db }) => ({ html: latestHtml(db, name) ?? refuse('not_found') }),
  }),
  'get-template-history': operation('GET templates/:name/history', {
    needs: 'user',
    reads,
    input: byName,
    run: ({ name }, { db }) => db.all<{ id: number; updated_at: string }>`
      SELECT id, updated_at FROM template_history WHERE template_name = ${name} ${newestFirst}`,
  }),
  'get-template-version': operation('GET template-history/:id', {
    needs: 'user',
    input: { id: field.rowId },
    run: ({ id }, { db }) =>
      db.get<{ html: string }>`SELECT html FROM template_history WHERE id = ${id}` ?? refuse('not_found'),
  }),
  'save-template': operation('PUT templates/:name', {
    needs: 'settings.access',
    input: { ...byName, html: z.string().regex(/\S/) },
    run: ({ name, html }, call) =>
      call.db.transaction(() => {
        const isKnown = Object.hasOwn(shippedFiles, name);
        // A practice's own template must have its row in templates before a version can be saved.
        // The refusal has to throw, as the insert follows it.
        if (!isKnown && !call.db.get`SELECT 1 FROM templates WHERE name = ${name}`) refuse('not_found');
        return { id: addVersion(call, name, html) };
      }),
  }),
  /** Makes the shipped text the newest version of every template that differs from it. */
  'restore-templates': operation('POST templates/restore', {
    needs: 'settings.access',
    run: (_, call) =>
      call.db.transaction(() => {
        // A shipped template without any stored version also differs here, and gets its first one.
        // A second restore straight afterwards finds nothing to add.
        const restored = Object.keys(shippedFiles).filter(
          (name) => latestHtml(call.db, name) !== shippedHtml(name),
        );
        for (const name of restored) addVersion(call, name, shippedHtml(name));
        return { restored };
      }),
  }),
};
