import type { CardValues } from './card-values.ts';

type Identity = Pick<
  CardValues,
  'surname' | 'name' | 'matricule' | 'address' | 'postalCode' | 'city' | 'country'
>;

/** Reads a patient identity document into card fields. Returns null for anything else. */
export function parsePatientIdentityXml(xmlText: string): Identity | null {
  // No identity document has a DOCTYPE, and its entities could expand without bound.
  if (/<!DOCTYPE/i.test(xmlText)) return null;
  const xml = new DOMParser().parseFromString(xmlText, 'application/xml');
  const person = xml.querySelector('Body')?.querySelector('Patient')?.querySelector('Person');
  if (!person || xml.querySelector('parsererror')) return null;
  const field = (parent: Element | null, name: string) =>
    parent?.querySelector(name)?.textContent.trim() ?? '';
  const address = person.querySelector('Address');
  const code = field(address, 'CountryCode') || 'LU';
  const countries = new Map([
    ['LU', 'Luxembourg'],
    ['DE', 'Germany'],
    ['FR', 'France'],
    ['BE', 'Belgium'],
  ]);
  return {
    surname: field(person, 'LastName'),
    name: field(person, 'FirstName'),
    matricule: field(xml.querySelector('Header'), 'SSNPatient'),
    address: field(address, 'Street'),
    postalCode: field(address, 'ZipCode'),
    city: field(address, 'Town'),
    country: countries.get(code) ?? code,
  };
}
