/*
 * Prints the certificate as a single sheet of fixed wording. The names and matricule come from the
 * context, and the row gives only its date, which `LayoutRow` provides although the layout
 * declares no columns.
 */
import { formatMatricule } from '../../../patients/matricule.ts';
import { type Html, html } from '../../html.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import { entry, formRow, formSheet, formTitle, signing, stacked } from '../../pages/plain-form.ts';
import { dateOrToday, familyName } from '../../pages/values.ts';
import { joined } from '../../people.ts';
import type { layout } from './layout.ts';

/** The certificate of fitness for the army test. It holds nothing but its date. */
export function render(row: LayoutRow<typeof layout>, context: PageContext): Html[] {
  const { patient, doctor } = context;
  // The width goes with the label before it: 138.94 after "Nom", but 119.88 after the longer "Je
  // soussigné(e), docteur".
  const field = (name: string, value: string | null | undefined, width: number) =>
    html`<div style="margin:5mm 0">${formRow(entry(name, value, { width, smallest: 7 }))}</div>`;
  // For a patient marked `no_matricule` the line stays but its value is empty, so the stored
  // matricule is not printed.
  return [
    formSheet([
      html`<div style="height:20mm"></div>`,
      formTitle('Certificat d’aptitude au test militaire'),
      html`<div style="height:10mm"></div>`,
      field('Je soussigné(e), docteur', joined(' ', doctor.name, doctor.surname), 119.88),
      html`<p>certifie avoir examiné</p>`,
      field('Nom', familyName(patient), 138.94),
      field('Prénom', patient.name, 133.07),
      field('Matricule', patient.no_matricule ? '' : formatMatricule(patient.matricule), 130.63),
      html`<p style="margin-bottom:12mm">et déclare cette personne apte à participer au test militaire.</p>`,
      signing(stacked('Établi le', dateOrToday(row.created_at), { width: 28.81 }), context),
    ]),
  ];
}
