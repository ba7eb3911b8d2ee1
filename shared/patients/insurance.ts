/** What a patient is insured with by law: the funds of employees, officials, railwaymen and of the EU's staff. */
export const insurances = ['CNS', 'CMFEP', 'CMFEC', 'EMCFL', 'RCAM'];

/** What many have beside it. Any other name may be typed. */
export const additionalInsurances = ['CMCM', 'DKV', 'Foyer', 'Lalux', 'AXA'];

const OTHER = 'other';

/** The additional insurance as people read it; `other` is their word for one that wasn't named. */
export const additionalInsuranceLabel = (stored: string | null | undefined, other: string): string =>
  stored?.trim().toLowerCase() === OTHER ? other : (stored?.trim() ?? '');

/** The same from what was typed or chosen, as cards keep it. */
export const storedAdditionalInsurance = (label: string, other: string): string =>
  label.trim() === other ? OTHER : label.trim();
