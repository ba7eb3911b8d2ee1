/** What a hospital pays the doctor for one day, up to a day of the stay; another code may hold on Sundays and holidays. */
export interface StayTier {
  maxDay: number;
  code: string;
  sundayHolidayCode?: string;
}

export interface HospitalStayKind {
  value: string;
  group: string;
  label: string;
  tiers: StayTier[];
}

/**
 * A group, then its kinds of stay: value, label, and for each tier its last day and its code. The code after the
 * slash applies on Sundays and holidays.
 */
const table = `
stationnaire-general | Stationnaire général
  sejour-base | Stationnaire général (F11) | 1:F11/F111 14:F12/F121 42:F13 F14
stationnaire-interne | Stationnaire interne
  surveillance-non-transfere | Stationnaire interne — malade non transféré (F21) | 1:F21/F211 14:F22/F221 42:F23 F24
  surveillance-transfere | Stationnaire interne — malade transféré (F20) | 1:F20/F201 14:F22/F221 42:F23 F24
  interne-oncologie-non-transfere | Médecine interne / oncologie — non transféré (F26) | 1:F26/F261 14:F22/F221 42:F23 F24
  interne-oncologie-transfere | Médecine interne / oncologie — transféré (F25) | 1:F25/F251 14:F22/F221 42:F23 F24
  pediatrie-non-transfere | Pédiatrie (<14 ans) — non transféré (F28) | 1:F28/F281 14:F22/F221 42:F23 F24
  pediatrie-transfere | Pédiatrie (<14 ans) — transféré (F27) | 1:F27/F271 14:F22/F221 42:F23 F24
  pediatrie-specialisee-non-transfere | Service national de pédiatrie spécialisée — non transféré (F284) | 1:F284/F285 14:F22/F221 42:F23 F24
  pediatrie-specialisee-transfere | Service national de pédiatrie spécialisée — transféré (F282) | 1:F282/F283 14:F22/F221 42:F23 F24
  geriatrie-aigue-non-transfere | Gériatrie aiguë — non transféré (F21, F29, F30) | 1:F21/F211 7:F29/F291 14:F30/F301 42:F23 F24
  geriatrie-aigue-transfere | Gériatrie aiguë — transféré (F20, F29, F30) | 1:F20/F201 7:F29/F291 14:F30/F301 42:F23 F24
post-operatoire | Stationnaire post-opératoire
  stationnaire-post-operatoire | Stationnaire post-opératoire (F31) | 7:F31/F311 14:F32/F321 42:F33 F34
longue-duree | Stationnaire de longue durée
  hebergement-reconnu | Hébergement reconnu (F40) | F40
  reeducation-geriatrique | Rééducation gériatrique (F42) | F42
  reeducation-fonctionnelle | Rééducation fonctionnelle et réadaptation (F43) | F43
  rehabilitation-psychiatrique-soins-normaux | Réhabilitation psychiatrique — soins normaux (F48) | F48
  rehabilitation-psychiatrique-unite-fermee | Réhabilitation psychiatrique — unité fermée (F49) | F49
  rehabilitation-physique | Service national de réhabilitation physique (F44) | F44
  rehabilitation-post-oncologique | Service national de réhabilitation post-oncologique (F45) | F45
soins-intensifs | Soins intensifs
  soins-intensifs-specialiste | Soins intensifs — médecin spécialiste (F51, F52) | 2:F51/F511 6:F52/F521 14:F22/F221 42:F23 F24
  soins-intensifs-reanimateur | Soins intensifs — anesthésiste-réanimateur (F61, F62) | 2:F61/F611 F62/F621
  soins-intensifs-post-operatoires | Soins intensifs post-opératoires (F65, F66) | 2:F65/F651 F66/F661
  anesthesie-continue | Anesthésie continue (F68) | F68/F681
  douleur-aigue-post-operatoire | Douleur aiguë post-opératoire (F69) | F69/F691
reanimation | Réanimation
  reanimation | Réanimation complexe (F71, F72, F73) | 2:F71/F711 4:F72/F721 F73/F731
  reanimation-post-operatoire | Réanimation complexe post-opératoire (F75, F76, F77) | 2:F75/F751 4:F76/F761 F77/F771
  reanimation-pediatrique | Réanimation pédiatrique (F80) | F80/F801
  reanimation-pediatrique-service-national | Réanimation — service national de soins intensifs pédiatriques (F802) | 2:F802/F803 F80/F801
  neonatologie-intensive | Néonatologie intensive — prématuré, 1er au 30e jour (F808) | 30:F808/F809
soins-palliatifs | Soins palliatifs
  soins-palliatifs | Unité / service de soins palliatifs (F85) | F85/F851
hospitalisation-jour | Hospitalisation de jour
  hopital-jour-transfere | Lit d'hospitalisation de jour — patient transféré (F90) | F90
  hopital-jour-non-transfere | Lit d'hospitalisation de jour — patient non transféré (F91) | F91
  hopital-jour-pediatrie-specialisee | Hospitalisation de jour — service national de pédiatrie spécialisée (F92) | F92
  hopital-jour-rehabilitation | Hospitalisation de jour — réhabilitation physique / post-oncologique (F97) | F97
lit-porte | Lit-porte
  lit-porte-urgence | Lit-porte — service d'urgence d'un hôpital de garde (F93) | F93
  lit-porte-urgence-pediatrique | Lit-porte — service national d'urgence pédiatrique (F94) | F94
sans-consentement | Hospitalisation sans consentement
  psychiatrie-sans-consentement | Psychiatrie — hospitalisation sans consentement (F95, F96) | 6:F95/F951 F96/F961
`;

export const hospitalStayGroups: { value: string; label: string }[] = [];
export const hospitalStayKinds: HospitalStayKind[] = [];

for (const row of table.trim().split('\n')) {
  const [value = '', label = '', tiers] = row.split('|').map((cell) => cell.trim());
  if (tiers) {
    const group = hospitalStayGroups.at(-1)!.value;
    hospitalStayKinds.push({ value, group, label, tiers: tiers.split(' ').map(readTier) });
  } else hospitalStayGroups.push({ value, label });
}

function readTier(text: string): StayTier {
  const [, maxDay = Number.POSITIVE_INFINITY, code = '', sundayHolidayCode] =
    /^(?:(\d+):)?(\w+)(?:\/(\w+))?$/.exec(text) ?? [];
  return { maxDay: Number(maxDay), code, sundayHolidayCode };
}
