/*
 * Runs the identity parser in a real browser: with a full document, then with other countries,
 * then with input it must refuse.
 */
import puppeteer from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { parsePatientIdentityXml } from './identity-xml.ts';

/**
 * The spaces around the number in SSNPatient show that values are trimmed. Without a country
 * element the parser falls back to Luxembourg.
 */
const identity = (country = '') => `<Message><Header><SSNPatient> 1985071412341 </SSNPatient></Header>
  <Body><Patient><Person><LastName>Müller</LastName><FirstName>Jean</FirstName>
    <Address><Street>rue Haute</Street><ZipCode>2550</ZipCode><Town>Mamer</Town>${country}</Address>
  </Person></Patient></Body></Message>`;

test('an identity document gives card fields, and anything else gives null', async () => {
  // The parser is the browser's own.
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  // Puppeteer sends the function to the page as source text, so the parser can't use anything from
  // its module's scope.
  const parse = (xml: string) => page.evaluate(parsePatientIdentityXml, xml);
  expect(await parse(identity())).toEqual({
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
    expect(await parse(identity(`<CountryCode>${code}</CountryCode>`))).toMatchObject({ country });
  }
  // Cutting three characters breaks the last closing tag. The last case is a good document but for
  // its DOCTYPE, so that alone makes it null.
  for (const xml of [
    '',
    identity().slice(0, -3),
    '<Body><Person/></Body>',
    `<!DOCTYPE Message>${identity()}`,
  ]) {
    expect(await parse(xml)).toBe(null);
  }
}, 60_000);
