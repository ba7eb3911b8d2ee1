/* The keys of the history's categories, as stored layouts name them. */

export const MEDICATIONS = 'medicationsList';
export const TEXTS = 'OrdonnanceMedicale';
