/*
 * Turns the text of an identity document into fields for a patient card. A parse error and a
 * missing person both end in null, while a single missing field becomes an empty string, so a
 * caller gets either no result or a complete object.
 */
import { findElement, findText, parseXml, type XmlElement } from '#shared/xml/read.ts';
import type { CardValues } from './card-values.ts';

type Identity = Pick<
  CardValues,
  'surname' | 'name' | 'matricule' | 'address' | 'postalCode' | 'city' | 'country'
>;

const countries = new Map([
  ['LU', 'Luxembourg'],
  ['DE', 'Germany'],
  ['FR', 'France'],
  ['BE', 'Belgium'],
]);

/** Reads a patient identity document into card fields. Returns null for anything else. */
export function parsePatientIdentityXml(xmlText: string): Identity | null {
  let root: XmlElement;
  try {
    root = parseXml(xmlText);
  } catch {
    return null;
  }
  const below = (parent: XmlElement | undefined, name: string) => parent && findElement(parent, name);
  const field = (parent: XmlElement | undefined, name: string) => (parent && findText(parent, name)) || '';
  const person = below(below(below(root, 'Body'), 'Patient'), 'Person');
  if (!person) return null;
  const address = below(person, 'Address');
  // A document without a country counts as Luxembourg. A code that the map lacks is kept as it is:
  // DE gives Germany, NL stays NL.
  const code = field(address, 'CountryCode') || 'LU';
  return {
    surname: field(person, 'LastName'),
    name: field(person, 'FirstName'),
    matricule: field(below(root, 'Header'), 'SSNPatient'),
    address: field(address, 'Street'),
    postalCode: field(address, 'ZipCode'),
    city: field(address, 'Town'),
    country: countries.get(code) ?? code,
  };
}
