import { type Cents, euros } from '#shared/money.ts';

/** Formats an amount as "1 234 567,80", with non-breaking spaces. */
export const shownAmount = (amount: Cents): string => euros(amount).replace(/\B(?=(\d{3})+,)/g, '\u202f');
