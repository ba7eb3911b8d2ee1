/*
 * Prints the physiotherapy prescription on two sheets with check boxes. The first holds the
 * patient, the type of treatment, the sessions and the prescriber; the second holds the act, the
 * body parts and the remarks. Values that depend on the chosen types come from physiotherapyModel,
 * the others straight from the row. Both sheets carry the same number and signature, so that they
 * can be matched.
 */
import { type Html, html } from '../../html.ts';
import type { PageContext } from '../../pages/context.ts';
import {
  blank,
  check,
  entry,
  formRow,
  formSheet,
  formTitle,
  section,
  signing,
} from '../../pages/plain-form.ts';
import { accidentRow, patientRows, prescriberRows } from '../../pages/request-head.ts';
import { dateOrToday, dateText, formalName } from '../../pages/values.ts';
import { hasCount, physiotherapyModel, type Row, treatments } from './model.ts';

/**
 * The 31 days stand only in this wording; nothing here calculates the deadline or compares it with
 * the expiry date.
 */
export const validationNotice =
  'Sous peine d’inopposabilité à l’assurance maladie, l’ordonnance médicale doit être validée auprès de la Caisse nationale de santé dans le délai de 31 jours à partir de la date d’établissement de l’ordonnance. Afin d’assurer un traitement rapide, la validation est idéalement demandée par le masseur-kinésithérapeute.';

/** The physiotherapy prescription as a form of check boxes, in our own layout. */
export function renderPhysiotherapyPages(row: Row, context: PageContext): Html[] {
  // Leftover values of another type don't reach the paper. With `type_traitement` 2, for example,
  // a stored surgery date comes back as '' and only the pathology code is printed.
  const model = physiotherapyModel(row);
  const { typeOrdonnance, typeTraitement, treatmentType } = model;
  // For ZB10 the model returns '' for both values, so a line is printed instead for the
  // physiotherapist to fill in. For other acts a missing number stays empty.
  const counted = (value: string) => (hasCount(treatmentType) ? value : '____');
  // The number is padded to ten digits: '4711' prints as 0000004711. The total of 2 is fixed text
  // and has to change if a sheet is added.
  const title = (page: number) =>
    formTitle(
      'Ordonnance médicale : Kinésithérapie',
      `N° d’ordonnance : ${context.number?.padStart(10, '0')} – Page ${page}/2`,
    );
  // Built once and placed at the foot of both sheets, so their dates can't differ.
  const signed = signing(`Le ${dateOrToday(row.created_at)}`, context);
  // The order of the sheets must agree with the numbers passed to `title`. On the second, each
  // entry of `treatments` gets its own row, so a code added to the model lengthens that sheet.
  return [
    formSheet([
      title(1),
      patientRows(context.patient),
      formRow(entry('Caisse', context.patient.insurance, { width: 140 })),
      accidentRow(row),
      section('Type d’ordonnance'),
      formRow(
        check(typeOrdonnance === 'new-treatment', 'Nouveau traitement'),
        check(typeOrdonnance === 'zb10', 'Bilan (ZB10)'),
        check(typeOrdonnance === 'extension', 'Prolongation'),
      ),
      section('Type de traitement'),
      formRow(check(typeTraitement === 'common-pathology', 'Pathologie courante')),
      formRow(
        check(typeTraitement === 'heavy-pathology', 'Pathologie lourde :'),
        blank(model.pathologie, { width: 120 }),
      ),
      formRow(
        check(typeTraitement === 'post-surgery', 'Après une intervention chirurgicale, le'),
        blank(dateText(model.dateIntervention), { width: 30 }),
      ),
      section('Séances'),
      formRow(
        entry('Nombre', counted(model.nombre), { width: 50 }),
        entry('Par semaine', counted(model.seances), { width: 50 }),
      ),
      formRow(entry('Date d’expiration', dateText(row.date_expiration), { width: 140 })),
      html`<p class="small">${validationNotice}</p>`,
      prescriberRows(context.doctor),
      signed,
    ]),
    formSheet([
      title(2),
      formRow(entry('Patient', formalName(context.patient), { width: 140 })),
      section('Acte prescrit'),
      Object.entries(treatments).map(([code, label]) =>
        formRow(check(code === treatmentType, `${code} – ${label}`)),
      ),
      formRow(entry('Partie(s) du corps', model.bodyParts, { width: 140 })),
      section('Autres demandes'),
      formRow(
        check(row.travel_expenses, 'ZD10 – Traitement à domicile'),
        check(row.request_report, 'Fiche de synthèse'),
      ),
      section('Remarques'),
      formRow(blank(row.remarques, { width: 180, lines: 6 })),
      signed,
    ]),
  ];
}
