/*
 * Builds thirty made-up people from their positions alone, without clock or chance, so that
 * repeated calls describe the same export to a run that starts and to one that continues. Each
 * person combines a card, a decision, one invoice and records whose kind follows from their place
 * in the list.
 */
import type { ImportInvoice, ImportRecord } from '../source.ts';
import type { TestPerson } from './testing.ts';

const PEOPLE = 30;
/** Somebody who takes several transactions. */
const MANY = 650;

/** An export with everything that a kill could leave half written. */
export const practiceToKill = (): TestPerson[] =>
  Array.from({ length: PEOPLE }, (_, index) => ({
    ...decided(index),
    reference: String(index),
    records: Array.from({ length: index % 10 === 5 ? MANY : 8 }, (_, record) => recordAt(index, record)),
    invoices: [invoiceOf(index)],
  }));

/** The third person is here already. The plan of a run stays the same when it is continued. */
function decided(index: number): Pick<TestPerson, 'card' | 'decision'> {
  // Index 0 gives 1960010112345 and index 29 gives 1989010112345. From index 40 on, the number
  // would become one digit too long.
  const card = { matricule: `19${60 + index}010112345`, surname: `Nom ${index}`, name: 'Anna' };
  // Without a decision, planOf attaches the person to the card that has this number, or makes a
  // new one if there is none.
  return { card, decision: index === 2 ? undefined : { kind: 'new', card } };
}

function recordAt(person: number, record: number): ImportRecord {
  const base = { reference: String(record), at: '2019-03-12 10:20:00' };
  const text = `${person} ${record}`;
  const kinds: ImportRecord[] = [
    { ...base, kind: 'visit', texts: [{ type: 'reason', text }] },
    { ...base, kind: 'text', text },
    {
      ...base,
      kind: 'medicines',
      lines: [{ name: `M${record}`, instructions: text, quantity: 1, cnsId: null }],
    },
    { ...base, kind: 'memo', text },
  ];
  if (record === 4)
    return {
      ...base,
      kind: 'file',
      title: text,
      file: { name: 'a.pdf', bytes: Buffer.from(`%PDF-1.4 ${text}`) },
    };
  if (record === 5) return { ...base, kind: 'fixed-text', type: 'allergies', text };
  // Places 4 and 5 have returned above, so eight records hold one visit, one text, two medicines
  // and two memos: record 6 gives 6 % 4 = 2, medicines.
  return kinds[record % kinds.length]!;
}

/**
 * Persons 1 and 4 both get "Banque 1", so several people share a bank account.
 */
const invoiceOf = (person: number): ImportInvoice => ({
  reference: 'i',
  kind: 'invoice',
  at: '2019-03-12 10:20:00',
  number: `F${person}`,
  bankAccount: { name: `Banque ${person % 3}`, iban: `LU${person % 3}`, bic: '' },
  invoice: {
    createdAt: '2019-03-12 10:20:00',
    data: '[]',
    isPid: 0,
    patientAmount: 5000,
    cnsAmount: 0,
    totalAmount: 5000,
  },
});
