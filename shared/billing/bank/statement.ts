import Papa from 'papaparse';
import { parseDateInput } from '../../dates.ts';
import { type Cents, cents } from '../../money.ts';
import { type Bank, banks } from './banks.ts';
import { divided } from './transaction-text.ts';

/** A credit line of a bank statement. */
export interface BankPayment {
  /** The line's index in the file. */
  rowIndex: number;
  /** The booking date and the value date, as the file writes them. */
  date: string;
  valueDate: string;
  kind: string;
  message: string;
  remittanceInfo: string;
  payerName: string;
  amountCents: Cents;
}

export interface BankStatement {
  bank: Bank;
  accountIban: string | null;
  payments: BankPayment[];
  /** How many dated lines have no readable amount in its place: the bank may have changed its columns. */
  unreadable: number;
}

interface Format {
  isHeader(line: string): boolean;
  separator: string;
  /** The amount is null if it can't be read. */
  read(
    fields: string[],
    headings: string[],
  ): Omit<BankPayment, 'rowIndex' | 'amountCents'> & { amountCents: Cents | null };
}

/** The banks' CSV exports. They were tried on samples of our own only. */
const formats: Record<Bank, Format> = {
  BGL: {
    isHeader: (line) => /date\s*comptable/i.test(line) && /montant/i.test(line) && line.includes(';'),
    separator: ';',
    read: ([date = '', valueDate = '', message = '', ...rest], headings) => {
      // The amount comes with its currency and, in some exports, a sign or a column for debits.
      const fields = rest.slice(0, 4);
      const amounts = fields.map(readAmount);
      const at = amounts.findIndex(Boolean);
      const isOfCredits = (heading: string) => /cr[ée]dit/i.test(heading);
      const heading = headings.slice(3)[at] ?? '';
      const isDebit =
        fields.some((field) => /^(-|d|db|d[ée]bit)$/i.test(field)) ||
        (/d[ée]bit/i.test(heading) && !isOfCredits(heading) && headings.some(isOfCredits));
      const amountCents = isDebit ? 0 : (amounts[at] ?? (amounts.includes(0) ? 0 : null));
      return { date, valueDate, kind: '', ...divided(message), amountCents };
    },
  },
  BIL: {
    isHeader: (line) => /^"?date"?;/i.test(line) && /amount/i.test(line),
    separator: ';',
    read: ([date = '', valueDate = '', kind = '', message = '', amount = '']) => ({
      ...{ date, valueDate, kind },
      ...divided(message),
      amountCents: readAmount(amount),
    }),
  },
  POST: {
    isHeader: (line) => /^"?(date|datum)[^;]*,[^;]*(montant|amount|betrag)[^;]*$/i.test(line),
    separator: ',',
    read: ([date = '', kind = '', amount = '', , valueDate = '', , payerName = '', , ...rest]) => {
      const message = (rest.length > 1 ? rest.slice(0, -1) : rest).join(',').replace(/\s+/g, ' ').trim();
      const amountCents = readAmount(amount);
      return { date, valueDate, kind, message, remittanceInfo: message, payerName, amountCents };
    },
  },
};

/** Reads the credits of a statement, as the preferred bank if its header fits. Returns null if no bank's does. */
export function parseBankStatement(text: string, preferred: Bank): BankStatement | null {
  const lines = text.replace(/^\uFEFF/, '').split(/\r\n|\n|\r/);
  const bank = [preferred, ...banks].find((each) => lines.some(formats[each].isHeader));
  if (!bank) return null;
  const { isHeader, separator, read } = formats[bank];
  const fieldsOf = (line: string) => Papa.parse<string[]>(line, { delimiter: separator }).data[0] ?? [];
  const header = lines.findIndex(isHeader);
  const headings = fieldsOf(lines[header]!);
  const dateColumn = headings.findIndex((heading) => /dat(e|um)/i.test(heading));
  let unreadable = 0;
  const payments = lines.flatMap((line, rowIndex) => {
    if (rowIndex <= header || !line.trim()) return [];
    const fields = fieldsOf(line);
    // A POST message keeps the blank after each of its commas.
    const { amountCents, ...payment } = read(
      fields.map((field, index) => (index < 8 ? field.trim() : field)),
      headings,
    );
    if (amountCents === null && bookingDay({ date: fields[dateColumn] ?? '' })) unreadable++;
    return amountCents && amountCents > 0 ? { rowIndex, ...payment, amountCents } : [];
  });
  const accountIban = bank === 'POST' ? null : ibanIn(lines.slice(0, header).join('\n'));
  return { bank, accountIban, payments, unreadable };
}

/** The first Luxembourg IBAN of a text, without its blanks. */
export const ibanIn = (text: string): string | null =>
  /LU\d\d(?: ?[0-9A-Z]{4}){4}/.exec(text.toUpperCase())?.[0].replaceAll(' ', '') ?? null;

/** The booking date as "2026-03-05", or null if it can't be read. */
export const bookingDay = ({ date }: Pick<BankPayment, 'date'>): string | null =>
  parseDateInput(
    date.split(/[ T]/)[0]!.replace(/^(\d\d?[-./]\d\d?[-./])(\d\d)$/, (_, day, year) => `${day}20${year}`),
  );

/** Reads "1.234,50", "1,234.50", "+12,5 EUR" and "12,50-". Returns null for anything else. */
function readAmount(text: string): Cents | null {
  const plain = text.replace(/[\s'€]|EUR/gi, '');
  const [, before, whole, decimals = '', after] =
    /^([+-]?)(\d{1,9}|\d{1,3}(?:[.,]\d{3}){1,2})(?:[.,](\d{1,2}))?([+-]?)$/.exec(plain) ?? [];
  if (!whole) return null;
  return cents(`${before === '-' || after === '-' ? '-' : ''}${whole.replace(/\D/g, '')},${decimals}`);
}
