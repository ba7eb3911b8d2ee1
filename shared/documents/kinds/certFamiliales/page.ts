/*
 * Prints the family-leave certificate as three copies from one row and the patient's card.
 * peopleOf first works out who is the insured parent and who is the child, and the identity blocks
 * then use only those two people, whichever of them the record belongs to. The period and the
 * issue block are the same on each copy, while the caption and the notes depend on its number.
 */
import { fitted } from '../../fit.ts';
import { box, fittedParagraphs, paragraphs } from '../../form-page.ts';
import { type Html, html, type Printable } from '../../html.ts';
import {
  addressesOf,
  band,
  certificateCopies,
  dateCells,
  digitalAccess,
  firstCaption,
  identityBlock,
  issueBlock,
  label,
  line,
  noAlterations,
  noteMark,
  notesBlock,
  numbered,
  prolongationRule,
  yesNoCells,
} from '../../pages/cns-certificate.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { CopyNumber, PageContext } from '../../pages/context.ts';
import { dateText } from '../../pages/values.ts';
import { addressLines, fullName, type PrintedPatient } from '../../people.ts';
import { type layout, patientTypeOf } from './layout.ts';

type Row = LayoutRow<typeof layout>;

/** The family-leave certificate. It may be kept in the child's record or in the parent's. */
export function render(row: Row, context: PageContext): Html[] {
  const { insured, minor } = peopleOf(row, context.patient);
  return certificateCopies(context, {
    kind: 'certFamiliales',
    title: 'Certificat médical de congé pour raisons familiales (CRF)',
    insured,
    people: [minorBlock(minor), insuredBlock(insured)],
    captions: {
      1: firstCaption,
      2: html`Volet 2 à transmettre à l'employeur ${noteMark(1)}`,
      3: "Volet 3 à garder par l'assuré",
    },
    // Called with the number of the copy, which only the notes use.
    body: (copy) => [
      period(row),
      issueBlock(167, 28, row.created_at, context),
      notesBlock(195, 75, 1, notes(copy, context)),
    ],
    footerTop: 270,
  });
}

/** The address is always the card's. */
function peopleOf(row: Row, patient: PrintedPatient): Record<'insured' | 'minor', PrintedPatient> {
  // Asks patientTypeOf instead of reading the column, because a row may have no patient type.
  if (patientTypeOf(row) === 'parent') {
    // The child comes from the row alone and has no address, which is enough as only the parent's
    // is printed.
    const minor = {
      surname: row.minor_patient_last_name,
      name: row.minor_patient_first_name,
      matricule: row.minor_patient_matricule,
      no_matricule: row.minor_no_matricule,
      birth_date: row.minor_birth_date,
    };
    return { insured: patient, minor };
  }
  // The child's card is spread first, for the address, and the parent's details then replace the
  // identity. In the reverse order the child's name would be printed as that of the insured. Any
  // card field not listed here still holds the child's value.
  const insured = {
    ...patient,
    surname: row.parent_patient_last_name,
    maiden_name: row.parent_patient_maiden_name,
    name: row.parent_patient_first_name,
    matricule: row.parent_patient_matricule,
    no_matricule: row.parent_no_matricule || !row.parent_patient_matricule,
    birth_date: row.parent_birth_date,
  };
  return { insured, minor: patient };
}

function minorBlock(minor: PrintedPatient): Html {
  // Empty for a child without a matricule, so that the birth date is printed in its place. A
  // shorter value that starts with eight digits is turned into a date: '20190304' becomes
  // '04/03/2019'. A full 13 digits are left as they are.
  const matricule = minor.no_matricule ? '' : String(minor.matricule || '');
  // Older rows hold the birth date in place of the matricule.
  const shown = matricule.length < 13 ? matricule.replace(/^(\d{4})(\d\d)(\d\d).*/, '$3/$2/$1') : matricule;
  return identityBlock(40, [
    [
      html`Patient mineur${noteMark('*')} :`,
      fitted(fullName(minor), { width: 43, height: 11, size: 11, smallest: 6 }),
    ],
    [html`Matricule du mineur${noteMark('*')} :`, shown || dateText(minor.birth_date)],
  ]);
}

function insuredBlock(insured: PrintedPatient): Html {
  const address = fittedParagraphs(addressLines(insured), { width: 74, height: 20, size: 9, smallest: 6 });
  // Caption and value are chosen together, so a birth date can't appear under the caption of the
  // matricule. For a parent taken from the row, a missing matricule is enough to get the date.
  const [name, value] = insured.no_matricule
    ? ['Date :', dateText(insured.birth_date)]
    : ['Matricule :', insured.matricule];
  return box([90, 37.5, 101, 35], { lines: 'trb', padding: '1mm 2mm', style: 'font-size:9pt' }, [
    line([label(html`<p>Assuré :</p>`, 20), address], 'height:21mm;align-items:start;white-space:normal'),
    line([label(name, 20), value]),
    html`<p style="margin-top:1.5mm;font-size:8pt">Dans le cas où le CRF serait partagé entre les parents, deux certificats sont nécessaires. Les parents ne peuvent pas prendre le CRF en même temps</p>`,
  ]);
}

/** A prolongation fills part B, anything else part A. */
function period(row: Row): Html {
  // Decides which part gets the dates. Both parts are printed in either case, and the one that
  // doesn't apply is passed null instead of a date.
  const isProlonged = !!row.extension;
  const from = (isShown: boolean) => [
    label('du :', 8),
    dateCells(isShown ? row.start_date_of_incapacity : null),
  ];
  const to = (isShown: boolean) => [label('au :', 8), dateCells(isShown ? row.end_date_of_incapacity : null)];
  const indented = (...content: Printable[]) => line(content, 'margin:3mm 0 3mm 20mm');
  const presence = 'L’état de santé du mineur examiné nécessite la présence de l’assuré pendant la période';
  // With the extension flag set, the dates go to part B and the hospital question gets null, which
  // is neither yes nor no. Without it they go to part A, and a missing hospital flag counts as no.
  return band(107, 60, { middle: true, padding: '0 2.5mm' }, [
    html`<p>A) ${presence}</p>`,
    indented(
      from(!isProlonged),
      label('', 16),
      label('Hospitalisation :'),
      yesNoCells(isProlonged ? null : !!row.hospitalization),
    ),
    indented(to(!isProlonged)),
    html`<p>B) Prorogation du CRF sur base de l’article L.234-52, dernier alinéa du Code du travail. ${presence}</p>`,
    indented(from(isProlonged), label('', 16), to(isProlonged)),
  ]);
}

/**
 * The first copy explains how to send it to the CNS, the other two show how long the leave may
 * last. The link to more information ends up on all three.
 */
function notes(copy: CopyNumber, context: PageContext): Printable {
  const { web, citizenPortal } = addressesOf(context);
  const more = html`<p>Plus d’informations sur : ${web}</p>`;
  // Returns early, so the table of durations below is only for the second and third copies.
  if (copy === 1) {
    return [
      paragraphs([
        '(1) En cas d’envoi postal par l’assuré à la CNS, il se fait via l’adresse suivante :',
        'CNS - Département prestations en espèces L-2980 Luxembourg au plus tard avant l’expiration du 3e jour ouvré d’incapacité de travail.',
        prolongationRule,
      ]),
      digitalAccess(web),
      more,
      html`<p>${noAlterations()}</p>`,
    ];
  }
  // Shared by two versions of one sentence. The second copy ends it with a colon, the third adds
  // where the remaining days can be looked up.
  const length =
    'La durée du congé pour raisons familiales dépend de l’âge de l’enfant et s’établit comme suit';
  // The third copy also gets the paragraph on digital access, which the second leaves out.
  return html`<div style="line-height:1.1">
<p>${prolongationRule}</p>
<p>${copy === 2 ? html`<b>${length} :</b>` : html`<b>${length}</b> (le solde de jours restants peut être consulté sur ${citizenPortal}) :`}</p>
<table>
<tr><th>TRANCHE D'ÂGE DE L'ENFANT</th><th>DURÉE ${noteMark('*')}</th></tr>
<tr><td>1<sup>re</sup> tranche d’âge: de 0 ans à moins de 4 ans accomplis</td><td>12 jours</td></tr>
<tr><td>2<sup>e</sup> tranche d’âge : de 4 ans à moins de 13 ans accomplis</td><td>18 jours</td></tr>
<tr><td>3<sup>e</sup> tranche d’âge : de 13 ans accomplis jusqu’à 18 ans accomplis et hospitalisé</td><td>5 jours</td></tr>
</table>
<p>(*) pour les enfants bénéficiant de l’allocation spéciale supplémentaire (conformément à l’article 274 du Code de la sécurité sociale), la durée du congé est doublée et la limite d’âge de 18 ans est portée à 25 ans; en outre, la condition de l’hospitalisation prévue dans la 3e tranche d’âge ne leur est pas applicable.</p>
${copy === 3 && digitalAccess(web)}
${more}
${numbered('Pour les enfants atteints d’une maladie ou d’une déficience d’une gravité exceptionnelle et pour tous les cas visés à l’article L. 234-51, alinéa 2 du Code du travail, la durée maximale de la prorogation est limitée à un total de cinquante-deux semaines pour une période de référence de cent quatre semaines.')}
</div>`;
}
