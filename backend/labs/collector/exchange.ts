import { existsSync } from 'node:fs';
import { z } from 'zod';
import { html } from '#shared/documents/html.ts';
import { defineSetting, userDataFile } from '../../core/data/installation.ts';
import { writeFileAtomic } from '../../core/files/files.ts';
import { desktop } from '../../core/processes/desktop.ts';

const page = z.url({ protocol: /^https?$/ }).nullable();

/** Where a practice joins the exchange of results. The real addresses go into "labExchange.json"; see the README. */
export const [getLabExchange] = defineSetting(
  'labExchange',
  z.object({
    isSample: z.boolean().default(false),
    registrationPage: page,
    managerPage: page,
    facilities: z.array(z.object({ name: z.string(), email: z.email() })),
  }),
  {
    isSample: true,
    registrationPage: null,
    managerPage: null,
    facilities: [
      { name: 'Laboratoire de démonstration', email: 'resultats@laboratoire.example' },
      { name: 'Centre d’imagerie de démonstration', email: 'resultats@imagerie.example' },
    ],
  },
);

/** Opens the exchange's own request form if it was put into the data folder, and otherwise a plain letter to fill in. */
export async function openExchangeForm(): Promise<void> {
  const official = userDataFile('demande-echange-resultats-laboratoire.pdf');
  if (existsSync(official)) return desktop().shell.openPath(official);
  const path = userDataFile('lab-collector', 'demande.pdf');
  writeFileAtomic(path, await desktop().hidden.pdf(String(letter), { margin: 22 }));
  await desktop().shell.openPath(path);
}

const blanks = [
  'Établissement',
  'Médecin',
  'Code prestataire',
  'Adresse du cabinet',
  'Téléphone',
  'E-mail',
  'Date et signature',
];

const letter = html`<!doctype html><html lang="fr"><meta charset="utf-8"><body style="font: 11pt/1.5 sans-serif">
<h1 style="font-size: 15pt">Demande d’échange de résultats de laboratoire</h1>
<p>Je vous prie de me transmettre par Regibox les résultats des examens que je prescris, en PDF et en XML.</p>
${blanks.map((label) => html`<p style="margin-top: 14mm; border-bottom: 1px solid #777">${label} :</p>`)}
</body></html>`;
