/*
 * Turns a staged MediPro patient row into a patient card and puts what the card has no field for
 * into a memo. mediproCard relies on the shared import helpers for numbers, addresses and phones,
 * and adds the reading of the sex from letter and title. administrativeMemo builds one candidate
 * line for each fact and drops the empty ones, so most of its helpers return an empty string for
 * "nothing to say".
 */
import {
  capitalised,
  importAddress,
  importNumber,
  importPhones,
  importPostalCode,
  importTitle,
} from '#shared/imports/card.ts';
import { birthDateOfCard, isTrueCell, printed, textOrRtf, valueText } from '#shared/imports/values.ts';
import type { PatientCard } from '../../patients/patients.ts';
import type { StagedRow } from '../staged-rows.ts';

export function mediproCard(row: StagedRow): PatientCard {
  // Anything but digits goes, then leading zeros, so a number typed as "0" or "000" ends up empty
  // and not as a matricule.
  const matricule = valueText(row.matricule).replace(/\D/g, '').replace(/^0+/, '');
  const title = importTitle(row.genre, valueText(row.sexe).toUpperCase());
  return {
    ...importNumber(matricule),
    name: valueText(row.Prenom),
    surname: valueText(row.Nom),
    maidenName: valueText(row.Nomjf),
    title,
    sex: sexOf(valueText(row.sexe).toUpperCase(), title),
    birthDate: birthDateOfCard(matricule, row.date_naissance),
    ...importAddress(valueText(row.adresse), valueText(row.Numero)),
    postalCode: importPostalCode(row.CP),
    city: valueText(row.Ville),
    country: capitalised(valueText(row.Pays)),
    phone: importPhones([row.GSM, row.Tel_prive, row.Tel_bureau]),
    insurance: valueText(row.caisse_maladie),
    email: valueText(row.email),
  };
}

export const isDeletedCard = (row: StagedRow): boolean => isTrueCell(row.delete);

/**
 * The letter wins over the title: M with Madame is male. Without F or M the title decides, and
 * with neither the sex stays null.
 */
const sexOf = (sex: string, title: string): string | null => {
  if (sex === 'F' || (sex !== 'M' && title === 'Madame')) return 'female';
  return sex === 'M' || title === 'Monsieur' ? 'male' : null;
};

/** What the card says beyond the fields of a card here, one line each. */
export function administrativeMemo(row: StagedRow, contacts: string): string {
  // A cell of "0" counts as empty, just like a blank one, and gives no line.
  const line = (label: string, column: string) => {
    const text = textOrRtf(row[column]);
    return text && text !== '0' ? `${label} : ${text}` : '';
  };
  const day = (column: string) => printed(row[column]);
  const printedOn = (label: string, column: string) => (day(column) ? `${label} ${day(column)}` : '');
  // A declaration number of "0" means none. Either a number or a print date makes the patient
  // declared, so the line below may have one or both, with a comma only between the two.
  const declaration = valueText(row.rpa_num_declar).replace(/^0$/, '');
  const isDeclared = declaration || valueText(row.dat_impr_DMR);
  // The joins are nested so that a missing part leaves no stray separator: a street without postal
  // code and town gives the street alone, with no comma after it.
  const insured = [
    join(' ', row.nom_assure, row.prenom_assure),
    valueText(row.matricule_assure),
    join(', ', join(' ', row.numero_assure, row.rue_assure), join(' ', row.cp_assure, row.ville_assure)),
    valueText(row.tel_assure),
  ].filter(Boolean);
  // The order here is the order of the lines in the memo. A row with nothing to tell gives an
  // empty string.
  return [
    line('Médecin référent', 'referent'),
    line('Second médecin référent', 'referent2'),
    isDeclared
      ? `Déclaration médecin référent${declaration ? ` n° ${declaration}` : ''}${
          day('dat_impr_DMR') ? `${declaration ? ',' : ''} imprimée le ${day('dat_impr_DMR')}` : ''
        }`
      : '',
    printedOn('Résumé patient (RPA) imprimé le', 'dat_impr_RPA'),
    printedOn('Formulaire MR02 imprimé le', 'dat_impr_MR02'),
    printedOn('Formulaire MR03 imprimé le', 'dat_impr_MR03'),
    isTrueCell(row.Assur_dependance) ? 'Assurance dépendance : oui' : '',
    insured.length ? `Assuré : ${insured.join(' — ')}` : '',
    line("Don d'organes", 'dispo_organe'),
    line('Dispositions de fin de vie', 'dispo_vie'),
    line('Directive anticipée', 'dispo_anticipee'),
    line('Autres dispositions', 'dispo_autre'),
    contacts,
    line('État civil', 'etat'),
    line('Profession', 'profession'),
    line('Employeur', 'entreprise'),
    line('Lieu de naissance', 'lieu_naissance'),
    line('Nationalité', 'nationalite'),
    line('Groupe sanguin', 'gr_sanguin'),
    line('Alcool', 'Alcool'),
    line('Tabac', 'Tabac'),
    line('Fax', 'FAX'),
    printedOn('Date de décès :', 'Date_deces'),
    isDeletedCard(row) ? 'Fiche supprimée dans MediPro' : '',
  ]
    .filter(Boolean)
    .join('\n');
}

const join = (separator: string, ...cells: (string | null | undefined)[]): string =>
  cells.map(valueText).filter(Boolean).join(separator);
