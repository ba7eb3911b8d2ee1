import { euros } from '#shared/money.ts';

/** The price, the CNS's coverage and the patient's share, such as "3,45€ - 80% = 0,69€". */
export const priceText = ({ price, coverage }: { price: number | null; coverage: number | null }): string =>
  price === null || coverage === null
    ? ''
    : `${euros(price)}€ - ${coverage}% = ${euros(Math.round((price * (100 - coverage)) / 100))}€`;
