/*
 * Turns one row of the exported patients into a patient card, from that row alone: nothing is
 * looked up or stored.
 */
import { countryOf, importNumber, importPhones, importPostalCode } from '#shared/imports/card.ts';
import { birthDateOfCard, valueText } from '#shared/imports/values.ts';
import type { PatientCard } from '../../patients/patients.ts';
import type { StagedRow } from '../staged-rows.ts';
import { insurers } from './layout.ts';

export function praxisCard(row: StagedRow): PatientCard {
  // Keeps only the digits, because the number and the birth date are both worked out from it:
  // "1980 01 02" becomes "19800102".
  const matricule = valueText(row.MATRICULE).replace(/\D/g, '');
  // Anything but F or M, in either case, leaves the sex open as null.
  const sex = valueText(row.SEX).toUpperCase();
  return {
    ...importNumber(matricule),
    name: valueText(row.FORNAME),
    surname: valueText(row.NAME),
    maidenName: valueText(row.MAIDENNAME),
    title: valueText(row.TITLE),
    sex: sex === 'F' ? 'female' : sex === 'M' ? 'male' : null,
    birthDate: birthDateOfCard(matricule, row.BIRTHDATE),
    address: valueText(row.STREET),
    houseNumber: valueText(row.BUILDING),
    postalCode: importPostalCode(row.POSTCODE),
    city: valueText(row.LOCALITY),
    country: countryOf(valueText(row.COUNTRY)),
    phone: importPhones([row.GSM, row.TEL1, row.TEL2]),
    insurance: insurers[valueText(row.NHS)] ?? valueText(row.NHS),
    email: valueText(row.EMAIL) || valueText(row.EMAIL2),
  };
}
