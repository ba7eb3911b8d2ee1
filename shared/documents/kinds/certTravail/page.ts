/*
 * Prints the three copies of the work-incapacity certificate and names the codes that don't fit.
 * `render` hands `certificateCopies` the title, the people, the captions and a `body` function
 * that returns the content for a given copy number. Copy 1 gets the diagnosis, the third person
 * and the notes for the fund; copies 2 and 3 get the rules for the insured person instead. The
 * bands have fixed positions, so their heights depend on one another.
 */
import { fit, fitted } from '../../fit.ts';
import { accidentNumberFits, formBlockPatient, formBlockReceiver, paragraphs } from '../../form-page.ts';
import { type Html, html, type Printable } from '../../html.ts';
import {
  addressesOf,
  band,
  certificateCopies,
  crossCell,
  dateCells,
  digitalAccess,
  findingBlock,
  firstCaption,
  issueBlock,
  label,
  line,
  longCell,
  noAlterations,
  noteMark,
  notesBlock,
  numbered,
  postalAddress,
  prolongationRule,
  wideCell,
  yesNoCells,
} from '../../pages/cns-certificate.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import { accidentOf, dateText } from '../../pages/values.ts';
import { addressLines } from '../../people.ts';
import type { layout } from './layout.ts';

type Row = LayoutRow<typeof layout>;

/** The work-incapacity certificate. The diagnosis and the third person stand on the fund's copy only. */
export function render(row: Row, context: PageContext): Html[] {
  const { patient } = context;
  const { web } = addressesOf(context);
  return certificateCopies(context, {
    kind: 'certTravail',
    title: 'Certificat médical d’incapacité de travail pour congé de maladie ou d’accident du travail',
    insured: patient,
    people: [formBlockPatient(patient, accidentOf(row)), formBlockReceiver(addressLines(patient), 'Patient')],
    captions: {
      1: firstCaption,
      2: 'Volet 2 à transmettre à l’employeur',
      3: html`Volet 3 à garder par le patient ${noteMark(1)}`,
    },
    // The bands follow one another without gaps. On copy 1 the period ends at 121 + 23 = 144, the
    // diagnosis at 166.5, the third person at 189, the issue block at 216 and the notes at 270.5.
    // Copies 2 and 3 skip two bands, so the issue block moves up to 144 and the notes fill 171 to
    // 270.5. A changed height means moving everything beneath it.
    body: (copy) => [
      findingBlock(
        'Le patient mentionné ci-dessus a été examiné par le prestataire soussigné et a été trouvé incapable de travailler :',
      ),
      period(row),
      copy === 1 && [diagnosis(row), thirdPerson(row)],
      issueBlock(copy === 1 ? 189 : 144, 27, row.created_at, context),
      copy === 1 ? notesBlock(216, 54.5, 0.6, fundNotes(web)) : notesBlock(171, 99.5, 2, rules(web, copy)),
    ],
  });
}

function period(row: Row): Html {
  // Each line pairs a day with a question unrelated to it, to save height. The fixed label widths
  // keep the two lines aligned.
  const entry = (name: Printable, day: string | null, question: string, answer: number) =>
    line(
      [label(name, 24), dateCells(day), label('', 16), label(question, 37), yesNoCells(!!answer)],
      'margin:1.5mm 0',
    );
  const until = html`jusqu'au :<br><span style="font-size:8pt">(inclus)</span>`;
  return band(121, 23, { middle: true, padding: '0 2.5mm' }, [
    entry('à partir du :', row.start_date_of_work_incapacity, 'Hospitalisation :', row.hospitalization),
    entry(until, row.end_date_of_work_incapacity, 'Sorties autorisées :', row.authorized_leave),
  ]);
}

/**
 * Used by `tooLong` for measuring and by `diagnosis` for printing, so a code that passes the check
 * also fits its cell.
 */
const codeBox = { width: 39, size: 11, smallest: 6 };
/**
 * There is one cell for the code. The ICD-10 code takes it, and the two-digit one is printed only
 * when the former is empty.
 */
const codeOf = (row: Row) => row.icd10_code || row.diagnosis_code || '';

/**
 * Returns the names under which form.ts sends the fields, not the column names. Only the code that
 * would be printed is measured: with "J20.9" and "01" stored, it is "J20.9", and a failure is
 * reported as "icd10Code".
 */
export const tooLong = (row: Row): string[] => [
  ...(accidentNumberFits(row.incident_number) ? [] : ['incidentNumber']),
  ...(fit(codeOf(row), codeBox).fits ? [] : [row.icd10_code ? 'icd10Code' : 'diagnosisCode']),
];

function diagnosis(row: Row): Html {
  // Both boxes test the same flag in opposite ways, so exactly one is crossed; an unset flag
  // crosses NON.
  const answer = [
    label('OUI'),
    crossCell(row.cas),
    label('N° du cas :'),
    longCell(row.cas_number),
    label('NON'),
    crossCell(!row.cas),
  ];
  return band(144, 22.5, { padding: '3mm 0 0', style: 'display:flex' }, [
    html`<div style="box-sizing:border-box;width:35%;padding-left:15mm"><p>Code diagnostic :</p>${line(wideCell(fitted(codeOf(row), codeBox)), 'margin-top:3mm')}</div>`,
    html`<div><p>Le patient se trouve dans un des cas repris au point (2)?</p>${line(answer, 'margin:3mm 0 0 15mm')}</div>`,
  ]);
}

/**
 * The date is printed only when a third person is involved, so a leftover date can't stand beside
 * a crossed NON.
 */
function thirdPerson({ third_party_involvement: isInvolved, third_party_incident_date: day }: Row): Html {
  return band(166.5, 22.5, { padding: '2mm' }, [
    html`<p>Le patient déclare que l’incapacité de travail est la conséquence d’un acte d’une tierce personne (ex. violence physique, accident de la circulation, morsure de chien etc.) ${noteMark(3)}</p>`,
    line(
      [
        label('OUI'),
        crossCell(isInvolved),
        label('Date de l’acte de la tierce personne :'),
        wideCell(!!isInvolved && dateText(day)),
        label('', 13),
        label('NON'),
        crossCell(!isInvolved),
      ],
      'margin-top:2mm',
    ),
  ]);
}

/**
 * The order is fixed by references elsewhere on copy 1: the question in `diagnosis` points to
 * "(2)", the three cases, and the mark in `thirdPerson` to note 3, the online form. A note
 * inserted before them would make both point to the wrong text.
 */
const fundNotes = (web: string): Printable => [
  numbered(
    [
      html`<p>L’envoi postal se fait à l’adresse <b>${postalAddress}</b> au plus tard avant l’expiration du 3e jour ouvré d’incapacité de travail. ${prolongationRule}</p>`,
      digitalAccess(web),
    ],
    paragraphs([
      'Cas 1 : Radiothérapie ou chimiothérapie classique en cours.',
      'Cas 2 : Transplantation d’organe / greffe de moelle il y a moins de 3 mois.',
      'Cas 3 : Patient hospitalisé depuis 3 semaines en continu à la date du certificat.',
    ]),
    html`<p>Veuillez dire au patient de remplir le formulaire y relatif disponible sur : ${web}.</p>`,
  ),
  html`<p style="margin-top:3mm"><b>${noAlterations()}</b></p>`,
];

/** What the insured person must observe, on the employer's copy (2) and on the patient's (3). */
function rules(web: string, copy: 2 | 3): Printable {
  // Only the employer's copy ends these sentences with a full stop; on the patient's copy the
  // value is `false`.
  const stop = copy === 2 && '.';
  // These are points 1 and 2 on the employer's copy. On the patient's they become 2 and 3, because
  // the digital access comes first there: the caption of copy 3 carries mark 1, which refers to
  // it.
  const outings = [
    html`<p>Les sorties sont autorisées <u>à partir du 6<sup>ème</sup> jour</u>, entre 10.00 et 12.00 heures et entre 14.00 et 18.00 heures. Est également autorisée toute sortie nécessaire pour répondre à une convocation du Contrôle médical de la sécurité sociale ou pour se rendre chez le médecin ou un autre prestataire de soins, à documenter par l’assuré${stop}</p>`,
    html`<p>A l’exception des sorties indispensables pour les convocations du Contrôle médical de la sécurité sociale, pour se rendre chez le médecin ou chez tout autre prestataire de soins, à documenter par l’assuré${stop}</p>`,
  ];
  const sanctions =
    'Le non-respect de ces règles peut entraîner les sanctions prévues à l’article 214 des statuts de la CNS.';
  // The employer's copy runs this on after the sanctions in one paragraph, while the patient's
  // copy gives each its own.
  const extracts = `Ces instructions sont extraites des statuts de la CNS, dont le texte complet se trouve sur ${web}.`;
  // Closes the paragraph about third persons on both copies. The text before it differs, since the
  // employer's copy speaks of the insured person and the patient's addresses the reader.
  const coverage = 'Cette déclaration est sans effet sur la prise en charge de l’incapacité.';
  return [
    copy === 2
      ? numbered(...outings)
      : numbered(html`<div style="height:17mm">${digitalAccess(web)}</div>`, ...outings),
    paragraphs([
      `Si l’assuré ne séjourne pas à son adresse habituelle pendant l’incapacité, il communique son adresse exacte à la caisse de maladie compétente sur ${web}. Un séjour dans un pays autre que celui de résidence ou d’affiliation requiert l’autorisation préalable de la caisse.`,
      'L’assuré déclaré incapable de travailler peut faire l’objet d’un contrôle administratif de la CNS entre 8.00 et 21.00 heures, à son domicile ou à son lieu de séjour. Une absence est à justifier dans les 3 jours ouvrés. Dans les lieux publics, le contrôle peut avoir lieu à toute heure.',
      copy === 2
        ? `Si l’incapacité résulte du fait d’un tiers ou d’une chose dont un tiers a la garde, l’assuré remplit le formulaire en ligne sur ${web}. ${coverage}`
        : `Si votre incapacité résulte d’un acte d’une tierce personne, veuillez remplir le formulaire en ligne sur ${web}. Sont visés le fait d’un tiers et celui d’une chose qui appartient à autrui ou dont un tiers a la garde. ${coverage}`,
      ...(copy === 2 ? [`${sanctions} ${extracts}`] : [sanctions, extracts]),
    ]),
  ];
}
