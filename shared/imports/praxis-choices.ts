/* What only an import from Praxis asks: the names of its choices in the request. */

/** True for a physician whose invoices stay behind. */
export const withoutInvoicesOf = (physician: string): string => `withoutInvoicesOf ${physician}`;

/** The doctor's type for one of the card's permanent texts, or "0" to leave it out. */
export const typeChoice = (column: string): string => `fixedType ${column}`;

/** The name that the text gives to its type. */
export const labelChoice = (column: string): string => `fixedLabel ${column}`;
