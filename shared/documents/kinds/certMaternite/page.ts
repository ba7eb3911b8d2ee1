/*
 * Prints the maternity-leave certificate in three copies. `render` hands `certificateCopies` the
 * parts that are the same everywhere, a caption for each copy, and a `body` function that takes
 * the number of the copy. Within the body only the notes depend on that number: `notes` picks
 * their wording for each recipient. The fixed texts at the end are built once at load, before
 * `render` can be called.
 */
import { fitted } from '../../fit.ts';
import { formBlockReceiver } from '../../form-page.ts';
import { type Html, html, type Printable } from '../../html.ts';
import {
  addressesOf,
  band,
  certificateCopies,
  dateCells,
  digitalAccess,
  findingBlock,
  firstCaption,
  identityBlock,
  issueBlock,
  label,
  line,
  noAlterations,
  notesBlock,
  numbered,
  postalAddress,
} from '../../pages/cns-certificate.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { CopyNumber, PageContext } from '../../pages/context.ts';
import { dateText } from '../../pages/values.ts';
import { addressLines, fullName, type PrintedPatient } from '../../people.ts';
import type { layout } from './layout.ts';

/** The maternity-leave certificate. */
export function render(row: LayoutRow<typeof layout>, context: PageContext): Html[] {
  const { patient } = context;
  // Built outside `body` because the date is the same on every copy.
  const dueDate = [label('Date présumée de l’accouchement :'), dateCells(row.estimated_due_date)];
  return certificateCopies(context, {
    kind: 'certMaternite',
    title: 'Certificat médical de congé de maternité',
    insured: patient,
    people: [patientBlock(patient), formBlockReceiver(addressLines(patient), 'Patiente')],
    captions: {
      1: firstCaption,
      2: 'Volet 2 à transmettre à l’employeur',
      3: 'Volet 3 à garder par la patiente',
    },
    // The blocks are stacked without gaps: the band starts at 121 and is 15 high, so the issue
    // block starts at 136; that one is 27 high, so the notes start at 163. A change to one height
    // has to be carried into the positions below it.
    body: (copy) => [
      findingBlock(
        'La patiente mentionnée ci-dessus a été examinée par le prestataire soussigné et il a été constaté qu’elle est en état de grossesse.',
      ),
      band(121, 15, { middle: true }, line(dueDate, 'justify-content:center')),
      issueBlock(136, 27, row.created_at, context),
      notesBlock(163, 107.5, 2, notes(copy, addressesOf(context).web)),
    ],
  });
}

/**
 * A patient without a matricule is identified by the birth date instead, and the label changes
 * with it. A long name is shrunk from size 11 down to 6 at the least, to stay within its 63 by 11
 * space.
 */
const patientBlock = (patient: PrintedPatient) =>
  identityBlock(20, [
    patient.no_matricule ? ['Date :', dateText(patient.birth_date)] : ['Matricule :', patient.matricule],
    ['Patiente :', fitted(fullName(patient), { width: 63, height: 11, size: 11, smallest: 6 })],
  ]);

/**
 * Copy 1 returns early with a short text on how to apply and the warning against alterations.
 * Copies 2 and 3 share the explanation of the leave.
 */
function notes(copy: CopyNumber, web: string): Printable {
  const more = html`<p>Plus d’informations sur : ${web}.</p>`;
  if (copy === 1) {
    return [
      numbered([requestHeading, html`<p>${request}</p><p>${byPost}</p>`]),
      digitalAccess(web),
      more,
      html`<p style="margin-top:50mm"><b>${noAlterations('des')}</b></p>`,
    ];
  }
  // Copy 2 runs the request and the postal address together in one paragraph. Copy 3, which the
  // patient keeps, sets them apart and adds the reminder about the birth certificate and the
  // digital access.
  return [
    heading('Durée du congé de maternité'),
    html`<p>Le congé prénatal est de 8 semaines avant la date présumée de l’accouchement, le congé postnatal de 12 semaines après sa date effective. En cas d’accouchement avant terme, la partie non prise du congé prénatal s’ajoute au congé postnatal, sans que le total puisse dépasser 20 semaines. En cas d’accouchement après terme, le congé prénatal court jusqu’à l’accouchement et le congé postnatal n’est pas réduit. Une naissance multiple ne change pas la durée du congé.</p>`,
    html`<p>Vous pouvez calculer les dates de congé de maternité sur : ${web}.</p>`,
    heading('Conditions d’octroi'),
    html`<p>Seule l’assurée affiliée à titre obligatoire pendant six mois au moins au cours de l’année qui précède le congé a droit à l’indemnité pécuniaire de maternité.</p>`,
    requestHeading,
    copy === 2
      ? html`<p>${request} ${byPost}</p>`
      : [
          html`<p>${request}</p><p>${byPost}</p>`,
          heading(
            'Après l’accouchement, une copie de l’acte de naissance du nouveau-né est à présenter à la CNS.',
          ),
          digitalAccess(web),
        ],
    more,
  ];
}

const heading = (text: string) => html`<p><b>${text}</b></p>`;
/**
 * Calls `heading` while the module loads, so it has to stay below that definition.
 */
const requestHeading = heading('Demande d’octroi du congé de maternité');
/**
 * A plain string, since it has no markup and is placed inside paragraphs of different shape.
 */
const request =
  'La patiente demande le congé de maternité à sa caisse de maladie au moyen du présent certificat, établi au plus tôt 12 semaines avant la date présumée de l’accouchement et indiquant cette date. Ce délai de 12 semaines ne s’applique pas à une dispense de travail pour la sécurité ou la santé de la femme enceinte. La demande porte les coordonnées de l’assurée (nom, adresse, matricule).';
/**
 * Needs `html`, unlike `request`, because it carries bold markup of its own.
 */
const byPost = html`L’envoi postal se fait à l’adresse <b>${postalAddress}.</b>`;
