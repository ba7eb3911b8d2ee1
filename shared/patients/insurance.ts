/** What a patient is insured with by law: the funds of employees, officials, railwaymen and of the EU's staff. */
export const insurances = ['CNS', 'CMFEP', 'CMFEC', 'EMCFL', 'RCAM'];

/** What many have beside it. Any other name may be typed. */
export const additionalInsurances = ['CMCM', 'DKV', 'Foyer', 'Lalux', 'AXA'];

const OTHER = 'other';

/** The label of a stored additional insurance. `other` is the translated word for an unnamed one. */
export const additionalInsuranceLabel = (stored: string | null | undefined, other: string): string =>
  stored?.trim().toLowerCase() === OTHER ? other : (stored?.trim() ?? '');

/** Converts a typed or chosen label back to the stored value. */
export const storedAdditionalInsurance = (label: string, other: string): string =>
  label.trim() === other ? OTHER : label.trim();
