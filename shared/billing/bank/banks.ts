/** The banks whose statements can be read. */
export const banks = ['BGL', 'BIL', 'POST'] as const;
export type Bank = (typeof banks)[number];
