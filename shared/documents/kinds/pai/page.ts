/*
 * Draws the printed page of a school care plan and tells which of its fields hold too much. Both
 * exports hand the row to `pageOf`, which picks the form by `form_type` and builds the page anew
 * on each call. Rendering and measuring thus work from the same rooms.
 */
import type { JsonRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import { titleBlock } from '../../pages/field-blocks.ts';
import { personSigning, signingBlock } from '../../pages/identity-blocks.ts';
import { boxes } from '../../pages/plain-form.ts';
import { requestPage } from '../../pages/request-page.ts';
import { form } from './form.ts';
import type { PaiType } from './titles.ts';

/** The code and length of the official forms, as far as they are known. */
const officialForms: Partial<Record<PaiType, { formCode: string; pageCount: number }>> = {
  general: { formCode: 'MSA_DSA_PAI-G_F_202002_2', pageCount: 6 },
};

export const render = (row: JsonRow, context: PageContext) => pageOf(row).render(row, context);

export const tooLong = (row: JsonRow) => pageOf(row).tooLong(row);

function pageOf({ form_type = '' }: JsonRow) {
  const plan = form.ofType!(form_type);
  // Without a plan there are no fields to print, so an unknown or missing type stops here with an
  // error.
  if (!plan) throw new Error(`PAI inconnu : ${form_type}`);
  const official = officialForms[form_type as PaiType];
  // Every area gets this room under its own name. `rooms` spreads these first, so its own
  // `adresse` entry wins and the address gets a width of 120 and 2 lines.
  const long = plan.fields
    .filter(({ type }) => type === 'area')
    .map(({ name }) => [name, { width: 176, lines: 5 }]);
  return requestPage({
    form: plan,
    title: plan.title!,
    rooms: { ...Object.fromEntries(long), adresse: { width: 120, lines: 2 }, numIdentNational: boxes(13) },
    officialForm: official && `d’après ${official.formCode} (${official.pageCount} pages)`,
    sheets: (print, _, context) => [
      titleBlock(plan.title!, 'Projet d’accueil individualisé'),
      ...print(plan.fields),
      signingBlock('', context),
      personSigning('Date et signature du représentant légal ou de l’élève majeur'),
    ],
  });
}
