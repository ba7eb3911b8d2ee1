/*
 * Runs the parser on a small sample document and checks the card fields it gives, the country rule
 * and inputs that must give null.
 */
import { expect, test } from 'vitest';
import { parsePatientIdentityXml } from './identity-xml.ts';

/**
 * The number is padded with spaces, and the expected card has it without them.
 */
const identity = (country = '') => `<Message><Header><SSNPatient> 1985071412341 </SSNPatient></Header>
  <Body><Patient><Person><LastName>Müller</LastName><FirstName>Jean</FirstName>
    <Address><Street>rue Haute</Street><ZipCode>2550</ZipCode><Town>Mamer</Town>${country}</Address>
  </Person></Patient></Body></Message>`;

test('an identity document gives card fields, and anything else gives null', () => {
  expect(parsePatientIdentityXml(identity())).toEqual({
    surname: 'Müller',
    name: 'Jean',
    matricule: '1985071412341',
    address: 'rue Haute',
    postalCode: '2550',
    city: 'Mamer',
    country: 'Luxembourg',
  });
  for (const [code, country] of [
    ['DE', 'Germany'],
    ['NL', 'NL'],
  ]) {
    expect(parsePatientIdentityXml(identity(`<CountryCode>${code}</CountryCode>`))).toMatchObject({
      country,
    });
  }
  // The slice cuts off the end of the closing tag, and the third input parses but holds no
  // Patient.
  for (const xml of [
    '',
    identity().slice(0, -3),
    '<Body><Person/></Body>',
    `<!DOCTYPE Message>${identity()}`,
  ]) {
    expect(parsePatientIdentityXml(xml)).toBe(null);
  }
});
