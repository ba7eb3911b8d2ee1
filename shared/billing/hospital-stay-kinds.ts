/** What a hospital pays the doctor for one day, up to a day of the stay; another code may hold on Sundays and holidays. */
export interface StayTier {
  /**
   * The last day the tier covers, inclusive and counted from 1; Infinity when the table gives no
   * number.
   */
  maxDay: number;
  code: string;
  /**
   * Undefined when the table has no slash, as for F14; `stayTierCode` then bills `code` on Sundays
   * too.
   */
  sundayHolidayCode?: string;
}

export interface HospitalStayKind {
  value: string;
  group: string;
  /**
   * Ordered by ascending `maxDay`, because `stayTierCode` takes the first tier that reaches the
   * day: with 1, 14 and 42, day 15 gets the third.
   */
  tiers: StayTier[];
}

/**
 * A group, then its kinds of stay: value, and for each tier its last day and its code. The code after the
 * slash applies on Sundays and holidays.
 */
const table = `
stationnaire-general
  sejour-base | 1:F11/F111 14:F12/F121 42:F13 F14
stationnaire-interne
  surveillance-non-transfere | 1:F21/F211 14:F22/F221 42:F23 F24
  surveillance-transfere | 1:F20/F201 14:F22/F221 42:F23 F24
  interne-oncologie-non-transfere | 1:F26/F261 14:F22/F221 42:F23 F24
  interne-oncologie-transfere | 1:F25/F251 14:F22/F221 42:F23 F24
  pediatrie-non-transfere | 1:F28/F281 14:F22/F221 42:F23 F24
  pediatrie-transfere | 1:F27/F271 14:F22/F221 42:F23 F24
  pediatrie-specialisee-non-transfere | 1:F284/F285 14:F22/F221 42:F23 F24
  pediatrie-specialisee-transfere | 1:F282/F283 14:F22/F221 42:F23 F24
  geriatrie-aigue-non-transfere | 1:F21/F211 7:F29/F291 14:F30/F301 42:F23 F24
  geriatrie-aigue-transfere | 1:F20/F201 7:F29/F291 14:F30/F301 42:F23 F24
post-operatoire
  stationnaire-post-operatoire | 7:F31/F311 14:F32/F321 42:F33 F34
longue-duree
  hebergement-reconnu | F40
  reeducation-geriatrique | F42
  reeducation-fonctionnelle | F43
  rehabilitation-psychiatrique-soins-normaux | F48
  rehabilitation-psychiatrique-unite-fermee | F49
  rehabilitation-physique | F44
  rehabilitation-post-oncologique | F45
soins-intensifs
  soins-intensifs-specialiste | 2:F51/F511 6:F52/F521 14:F22/F221 42:F23 F24
  soins-intensifs-reanimateur | 2:F61/F611 F62/F621
  soins-intensifs-post-operatoires | 2:F65/F651 F66/F661
  anesthesie-continue | F68/F681
  douleur-aigue-post-operatoire | F69/F691
reanimation
  reanimation | 2:F71/F711 4:F72/F721 F73/F731
  reanimation-post-operatoire | 2:F75/F751 4:F76/F761 F77/F771
  reanimation-pediatrique | F80/F801
  reanimation-pediatrique-service-national | 2:F802/F803 F80/F801
  neonatologie-intensive | 30:F808/F809
soins-palliatifs
  soins-palliatifs | F85/F851
hospitalisation-jour
  hopital-jour-transfere | F90
  hopital-jour-non-transfere | F91
  hopital-jour-pediatrie-specialisee | F92
  hopital-jour-rehabilitation | F97
lit-porte
  lit-porte-urgence | F93
  lit-porte-urgence-pediatrique | F94
sans-consentement
  psychiatrie-sans-consentement | 6:F95/F951 F96/F961
`;

export const hospitalStayGroups: string[] = [];
export const hospitalStayKinds: HospitalStayKind[] = [];

// Trimming first drops the line breaks at both ends of the table, which would otherwise be read as
// groups with an empty name.
for (const row of table.trim().split('\n')) {
  const [value = '', tiers] = row.split('|').map((cell) => cell.trim());
  if (tiers) {
    // Rows are read in order, so a kind belongs to the last group pushed; a group's row must stand
    // above its kinds.
    const group = hospitalStayGroups.at(-1)!;
    // Tiers are parted by exactly one space: a second one would add a tier with an empty code and
    // no last day, hiding those after it.
    hospitalStayKinds.push({ value, group, tiers: tiers.split(' ').map(readTier) });
  } else hospitalStayGroups.push(value);
}

function readTier(text: string): StayTier {
  // "7:F29/F291" gives 7, F29 and F291; "F14" gives Infinity, F14 and undefined.
  const [, maxDay = Number.POSITIVE_INFINITY, code = '', sundayHolidayCode] =
    /^(?:(\d+):)?(\w+)(?:\/(\w+))?$/.exec(text) ?? [];
  return { maxDay: Number(maxDay), code, sundayHolidayCode };
}
