/* The keys of the history's categories, as stored layouts name them. */

export const LAB_REQUESTS = 'analysesList';
export const LETTERS = 'Letters';
