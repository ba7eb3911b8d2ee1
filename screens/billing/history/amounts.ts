import { type Cents, euros } from '#shared/money.ts';

/** "1 234 567,80": figures in groups, which no line may break. */
export const shownAmount = (amount: Cents): string => euros(amount).replace(/\B(?=(\d{3})+,)/g, '\u202f');
export const shownCount = (count: number): string => String(count).replace(/\B(?=(\d{3})+$)/g, '\u202f');
