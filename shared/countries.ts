/*
 * Holds a fixed table of countries and answers questions about it from free text or codes.
 * `findCountry` is the centre: it takes a two-letter code, a bracketed code or a whole name, and
 * the Luxembourg check and the postal prefix both build on it. The name index is built once when
 * the module loads, from the table and the extra spellings, with the same normalisation that is
 * later applied to the text looked up. Unknown input gives undefined rather than a guess, and
 * callers have to allow for that.
 */
import { fold } from './text.ts';

/**
 * Only `code` identifies a country. Postal prefixes repeat, as China and Taiwan both have "RC",
 * and they can equal another country's code: "CL" is the prefix of Sri Lanka but the code of
 * Chile.
 */
export interface Country {
  /** ISO 3166-1, upper case. */
  code: string;
  /** The prefix of postal codes: the vehicle registration code, which often differs from the ISO code. */
  postalPrefix: string;
  /**
   * Shown in the options of a country field, followed by the code in brackets.
   */
  nameFr: string;
  name: string;
  nameDe: string;
}

/** The country that a free text names: a code, a choice such as "Belgique (BE)", or a name in three languages. */
export function findCountry(text: string | null | undefined): Country | undefined {
  if (!text?.trim()) return undefined;
  const wanted = text.trim();
  // Any text of two characters is taken as a code, in either case: "lu" becomes "LU". In a longer
  // text the code must be in capitals, in brackets and at the very end, as in "Belgique (BE)". The
  // words before the brackets are then ignored, so "Lu (LU)" is Luxembourg.
  const code = wanted.length === 2 ? wanted.toUpperCase() : /\(([A-Z]{2})\)$/.exec(wanted)?.[1];
  // Once there is a code, it settles the answer. An unlisted one such as "XX" gives undefined and
  // never falls through to the names.
  if (code) return countries.find((country) => country.code === code);
  // Whole names only: "Oman" must not match "Romania", nor "Northern Ireland" match "Ireland".
  return byName.get(wordsOf(wanted));
}

/** The options of a country field, neighbours first. `findCountry` parses them. */
export const countryOptions = (): string[] =>
  [...countries]
    .sort((one, other) => Number(isNeighbour(other)) - Number(isNeighbour(one)))
    .map(({ code, nameFr }) => `${nameFr} (${code})`);

/**
 * Says only who goes first. The order among these four, and among the rest, is that of the table,
 * because the sort is stable. Reordering the codes here changes nothing.
 */
const isNeighbour = ({ code }: Country) => ['LU', 'FR', 'BE', 'DE'].includes(code);

/**
 * Empty or unknown text is false, so a missing country doesn't count as Luxembourg.
 */
export const isLuxembourgCountry = (text: string | null | undefined): boolean =>
  findCountry(text)?.code === 'LU';

/**
 * Takes a bare code in either case, without trimming. A name or a choice such as "Belgique (BE)"
 * gives undefined.
 */
export const countryNameFr = (code: string): string | undefined =>
  countries.find((country) => country.code === code.toUpperCase())?.nameFr;

/** "L-1234" for Luxembourg; the bare code where the country is unknown or the prefix is already there. */
export function formatPostalCode(country: string | null | undefined, postalCode: string): string {
  const prefix = findCountry(country)?.postalPrefix;
  // The hyphen belongs to the test: "L-1234" stays as it is, while "D02" for Ireland becomes
  // "IRL-D02". Formatting a result again for the same country adds nothing.
  return prefix && !postalCode.startsWith(`${prefix}-`) ? `${prefix}-${postalCode}` : postalCode;
}

/** Normalises a name's accents, case and hyphens. */
const wordsOf = (text: string) =>
  fold(text)
    .match(/\p{L}+/gu)
    ?.join(' ');

/**
 * Each row holds the ISO code, the postal prefix, and the French, English and German names, in
 * that order. The cast hides a missing column from the type checker, so a new row needs all five.
 * Row order is visible to users, since the options keep it after the neighbours. Codes must stay
 * unique, because lookups take the first row that matches.
 */
export const countries: readonly Country[] = [
  ['LU', 'L', 'Luxembourg', 'Luxembourg', 'Luxemburg'],
  ['FR', 'F', 'France', 'France', 'Frankreich'],
  ['BE', 'B', 'Belgique', 'Belgium', 'Belgien'],
  ['DE', 'D', 'Allemagne', 'Germany', 'Deutschland'],
  ['NL', 'NL', 'Pays-Bas', 'Netherlands', 'Niederlande'],
  ['AT', 'A', 'Autriche', 'Austria', 'Österreich'],
  ['CH', 'CH', 'Suisse', 'Switzerland', 'Schweiz'],
  ['IT', 'I', 'Italie', 'Italy', 'Italien'],
  ['ES', 'E', 'Espagne', 'Spain', 'Spanien'],
  ['PT', 'P', 'Portugal', 'Portugal', 'Portugal'],
  ['GB', 'GB', 'Royaume-Uni', 'United Kingdom', 'Vereinigtes Königreich'],
  ['IE', 'IRL', 'Irlande', 'Ireland', 'Irland'],
  ['PL', 'PL', 'Pologne', 'Poland', 'Polen'],
  ['CZ', 'CZ', 'République tchèque', 'Czech Republic', 'Tschechien'],
  ['SK', 'SK', 'Slovaquie', 'Slovakia', 'Slowakei'],
  ['HU', 'H', 'Hongrie', 'Hungary', 'Ungarn'],
  ['RO', 'RO', 'Roumanie', 'Romania', 'Rumänien'],
  ['BG', 'BG', 'Bulgarie', 'Bulgaria', 'Bulgarien'],
  ['HR', 'HR', 'Croatie', 'Croatia', 'Kroatien'],
  ['SI', 'SLO', 'Slovénie', 'Slovenia', 'Slowenien'],
  ['GR', 'GR', 'Grèce', 'Greece', 'Griechenland'],
  ['DK', 'DK', 'Danemark', 'Denmark', 'Dänemark'],
  ['SE', 'S', 'Suède', 'Sweden', 'Schweden'],
  ['FI', 'FIN', 'Finlande', 'Finland', 'Finnland'],
  ['NO', 'N', 'Norvège', 'Norway', 'Norwegen'],
  ['EE', 'EST', 'Estonie', 'Estonia', 'Estland'],
  ['LV', 'LV', 'Lettonie', 'Latvia', 'Lettland'],
  ['LT', 'LT', 'Lituanie', 'Lithuania', 'Litauen'],
  ['MT', 'M', 'Malte', 'Malta', 'Malta'],
  ['CY', 'CY', 'Chypre', 'Cyprus', 'Zypern'],
  ['AL', 'AL', 'Albanie', 'Albania', 'Albanien'],
  ['AD', 'AND', 'Andorre', 'Andorra', 'Andorra'],
  ['AM', 'AM', 'Arménie', 'Armenia', 'Armenien'],
  ['AZ', 'AZ', 'Azerbaïdjan', 'Azerbaijan', 'Aserbaidschan'],
  ['BY', 'BY', 'Biélorussie', 'Belarus', 'Weißrussland'],
  ['BA', 'BIH', 'Bosnie-Herzégovine', 'Bosnia and Herzegovina', 'Bosnien und Herzegowina'],
  ['GE', 'GE', 'Géorgie', 'Georgia', 'Georgien'],
  ['IS', 'IS', 'Islande', 'Iceland', 'Island'],
  ['XK', 'RKS', 'Kosovo', 'Kosovo', 'Kosovo'],
  ['LI', 'FL', 'Liechtenstein', 'Liechtenstein', 'Liechtenstein'],
  ['MK', 'NMK', 'Macédoine du Nord', 'North Macedonia', 'Nordmazedonien'],
  ['MD', 'MD', 'Moldavie', 'Moldova', 'Moldawien'],
  ['MC', 'MC', 'Monaco', 'Monaco', 'Monaco'],
  ['ME', 'MNE', 'Monténégro', 'Montenegro', 'Montenegro'],
  ['RS', 'SRB', 'Serbie', 'Serbia', 'Serbien'],
  ['SM', 'RSM', 'Saint-Marin', 'San Marino', 'San Marino'],
  ['TR', 'TR', 'Turquie', 'Turkey', 'Türkei'],
  ['UA', 'UA', 'Ukraine', 'Ukraine', 'Ukraine'],
  ['VA', 'V', 'Vatican', 'Vatican City', 'Vatikanstadt'],
  ['RU', 'RUS', 'Russie', 'Russia', 'Russland'],
  ['US', 'USA', 'États-Unis', 'United States', 'Vereinigte Staaten'],
  ['CA', 'CDN', 'Canada', 'Canada', 'Kanada'],
  ['MX', 'MEX', 'Mexique', 'Mexico', 'Mexiko'],
  ['BR', 'BR', 'Brésil', 'Brazil', 'Brasilien'],
  ['AR', 'RA', 'Argentine', 'Argentina', 'Argentinien'],
  ['CL', 'RCH', 'Chili', 'Chile', 'Chile'],
  ['CO', 'CO', 'Colombie', 'Colombia', 'Kolumbien'],
  ['PE', 'PE', 'Pérou', 'Peru', 'Peru'],
  ['VE', 'YV', 'Venezuela', 'Venezuela', 'Venezuela'],
  ['AU', 'AUS', 'Australie', 'Australia', 'Australien'],
  ['NZ', 'NZ', 'Nouvelle-Zélande', 'New Zealand', 'Neuseeland'],
  ['JP', 'J', 'Japon', 'Japan', 'Japan'],
  ['CN', 'RC', 'Chine', 'China', 'China'],
  ['KR', 'ROK', 'Corée du Sud', 'South Korea', 'Südkorea'],
  ['IN', 'IND', 'Inde', 'India', 'Indien'],
  ['IL', 'IL', 'Israël', 'Israel', 'Israel'],
  ['SA', 'KSA', 'Arabie Saoudite', 'Saudi Arabia', 'Saudi-Arabien'],
  ['AE', 'UAE', 'Émirats arabes unis', 'United Arab Emirates', 'Vereinigte Arabische Emirate'],
  ['EG', 'ET', 'Égypte', 'Egypt', 'Ägypten'],
  ['MA', 'MA', 'Maroc', 'Morocco', 'Marokko'],
  ['TN', 'TN', 'Tunisie', 'Tunisia', 'Tunesien'],
  ['DZ', 'DZ', 'Algérie', 'Algeria', 'Algerien'],
  ['ZA', 'ZA', 'Afrique du Sud', 'South Africa', 'Südafrika'],
  ['NG', 'WAN', 'Nigeria', 'Nigeria', 'Nigeria'],
  ['KE', 'EAK', 'Kenya', 'Kenya', 'Kenia'],
  ['SN', 'SN', 'Sénégal', 'Senegal', 'Senegal'],
  ['CI', 'CI', "Côte d'Ivoire", 'Ivory Coast', 'Elfenbeinküste'],
  ['CM', 'CAM', 'Cameroun', 'Cameroon', 'Kamerun'],
  [
    'CD',
    'CGO',
    'République démocratique du Congo',
    'Democratic Republic of the Congo',
    'Demokratische Republik Kongo',
  ],
  ['GH', 'GH', 'Ghana', 'Ghana', 'Ghana'],
  ['TH', 'T', 'Thaïlande', 'Thailand', 'Thailand'],
  ['VN', 'VN', 'Vietnam', 'Vietnam', 'Vietnam'],
  ['PH', 'RP', 'Philippines', 'Philippines', 'Philippinen'],
  ['ID', 'RI', 'Indonésie', 'Indonesia', 'Indonesien'],
  ['MY', 'MAL', 'Malaisie', 'Malaysia', 'Malaysia'],
  ['SG', 'SGP', 'Singapour', 'Singapore', 'Singapur'],
  ['HK', 'HK', 'Hong Kong', 'Hong Kong', 'Hongkong'],
  ['TW', 'RC', 'Taïwan', 'Taiwan', 'Taiwan'],
  ['PK', 'PK', 'Pakistan', 'Pakistan', 'Pakistan'],
  ['BD', 'BD', 'Bangladesh', 'Bangladesh', 'Bangladesch'],
  ['LK', 'CL', 'Sri Lanka', 'Sri Lanka', 'Sri Lanka'],
  ['NP', 'NEP', 'Népal', 'Nepal', 'Nepal'],
].map(
  ([code, postalPrefix, nameFr, name, nameDe]) => ({ code, postalPrefix, nameFr, name, nameDe }) as Country,
);

/** Other common spellings. */
const otherNames: Record<string, string[]> = {
  LU: [
    'Lëtzebuerg',
    'Grand-Duché de Luxembourg',
    'Grand-Duché du Luxembourg',
    'Großherzogtum Luxemburg',
    'Luxembourg-Ville',
  ],
  BA: ['Bosnie', 'Bosnia', 'Bosnien'],
  CD: ['Congo', 'Kongo'],
  MK: ['Macédoine', 'Macedonia', 'Mazedonien'],
  NL: ['The Netherlands'],
  US: ['USA', 'United States of America'],
};

/**
 * Built at load time, so it has to stay below `wordsOf`, `countries` and `otherNames`, which it
 * reads at once. A name that is the same in several languages just sets the same entry again. If
 * two countries shared a spelling, the later row would win, so an ambiguous name needs a
 * deliberate choice: "Congo" is listed for CD alone.
 */
const byName = new Map(
  countries.flatMap((country) =>
    [country.name, country.nameFr, country.nameDe, ...(otherNames[country.code] ?? [])].map(
      (name) => [wordsOf(name), country] as const,
    ),
  ),
);
