import { patientPlaceholderMap } from '../prescriptions/free-text.ts';
import { fill } from './fill.ts';
import { type Html, html, lines, type Printable, raw } from './html.ts';
import type { PageContext } from './pages/context.ts';
import { dateOrToday, dateText, patientIdentifier } from './pages/values.ts';
import { addressLines, formatProviderCode, joined, recipientNameAndAddress } from './people.ts';
import { richText } from './rich-text.ts';
import { signatureSlot } from './signature.ts';

export interface TemplateContent {
  text: Printable;
  created_at: string | null;
  valid_until?: string | null;
  incident_date?: string | null;
  incident_number?: string | null;
  /** The lines in the envelope's window. By default the document goes to the patient. */
  recipient?: readonly string[];
}

/**
 * Fills one of the practice's editable templates, such as "lettre". Its layout is unknown here, so the sheet has no
 * fixed height: a long text flows on to further pages when it is printed.
 */
export function templateSheet(template: string, content: TemplateContent, context: PageContext): Html {
  const { patient, doctor, signature } = context;
  const [identifierLabel, identifier] = patientIdentifier(patient);
  const recipient = lines(joined('\n', ...(content.recipient ?? addressLines(patient))));
  // A template without a place for the recipient would address a colleague's copy to the patient alone.
  const isMisaddressed = content.recipient && !template.includes('{recipient}');
  const text = [isMisaddressed && html`<p style="margin-bottom:8mm">${recipient}</p>`, content.text];
  const hasAccident = Boolean(content.incident_number || content.incident_date);
  return flowingTemplate(template, identifierLabel, {
    ...patientPlaceholderMap(patient),
    patientMatricule: identifier,
    ...{ text, data: text, recipient, signature: signatureSlot(signature) },
    date: dateOrToday(content.created_at),
    dateExpiration: dateText(content.valid_until),
    accidentText: hasAccident && raw('№&nbsp;Accident&nbsp;:<br>Date&nbsp;Accident&nbsp;:'),
    accidentData: hasAccident && html`${content.incident_number}<br>${dateText(content.incident_date)}`,
    doctorTitle: doctor.title,
    doctorSurname: doctor.surname,
    doctorName: doctor.name,
    doctorSpecialty: doctor.specialty_v2_text,
    doctorDetails: richText(doctor.details),
    doctorAddress: doctor.address?.trim() || recipientNameAndAddress(doctor).adresse,
    doctorNumeroRue: doctor.numeroRue,
    doctorRue: doctor.rue,
    doctorCodePostal: doctor.codePostal,
    doctorLocalite: doctor.localite,
    doctorTelephone: doctor.telephone,
    doctorFax: doctor.fax,
    doctorEmail: doctor.email,
    codeMedecin: formatProviderCode(doctor.code_prestataire),
    ...{ currentProblems: '', chronicTreatments: '', allergies: '' },
  });
}

/** A stored template's body with its values. `identifierLabel` replaces "Matricule" for a patient who has none. */
export function flowingTemplate(
  template: string,
  identifierLabel: string,
  values: Record<string, Printable>,
): Html {
  const styles = [...template.matchAll(/<style[^>]*>([\s\S]*?)<\/style>/gi)].map(([, rules]) => rules);
  const body = (/<body[^>]*>([\s\S]*)<\/body>/i.exec(template)?.[1] ?? template)
    .replace(/<style[\s\S]*?<\/style>/gi, '')
    .replace(/Matricule(?=\s*:\s*\{patientMatricule\})/g, identifierLabel)
    .replaceAll(String(signatureSlot()), '{signature}');
  // The scope keeps the template's rules away from the other sheets of the same print.
  return html`<div class="flowing"><style>@scope { ${raw(styles.join('\n'))} }</style>${fill(raw(body), values)}</div>`;
}
