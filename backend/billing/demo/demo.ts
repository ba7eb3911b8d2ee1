import { addDays, localDay } from '#shared/dates.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import type { DoctorData } from '../../core/database.ts';
import { addOwnCode, saveCodeTemplate } from '../codes/own-codes.ts';
import { bankAccountsOf, currentDoctorId, saveBankAccounts } from '../payers/bank-accounts.ts';
import { insertPayerOrganization, setPatientPayerOrganizations } from '../payers/payer-organizations.ts';
import { addOtherPayer } from '../payers/payers.ts';
import { demoBilling } from './invoices.ts';
import { seedMonthEnds } from './month-ends.ts';

const DAYS = 2 * 365;

/** Two years of invoices up to this hour, in every state that an invoice can be in. */
export function* seedDemo({ doctors, dietitian }: DemoPractice): Iterable<number> {
  const first = addDays(localDay(), -DAYS);
  openAccounts(dietitian, ibans[doctors.length]!);
  priceServices(dietitian);
  const days = Array.from({ length: DAYS + 1 }, (_, day) => addDays(first, day));
  for (const [index, here] of doctors.entries()) {
    openAccounts(here, ibans[index]!);
    nameEmployer(here);
    addCodes(here);
    const bill = demoBilling(here, index);
    // Two weeks per batch, so that the back end stays responsive.
    for (let start = 0; start < days.length; start += 14) {
      here.db.transaction(() => days.slice(start, start + 14).forEach(bill));
      yield (index + start / days.length) / doctors.length;
    }
    here.db.transaction(() => seedMonthEnds(here));
  }
}

/** Numbers that are well formed, at a bank that isn't there. */
const ibans: [forCns: string, forPatients: string][] = [
  ['LU34 0000 1234 5678 9101', 'LU07 0000 1234 5678 9102'],
  ['LU50 0000 1234 5678 9201', 'LU23 0000 1234 5678 9202'],
  ['LU66 0000 1234 5678 9301', 'LU39 0000 1234 5678 9302'],
];

function openAccounts(here: DoctorData, [forCns, forPatients]: [string, string]): void {
  const accounts = bankAccountsOf(here.db).map((account) => {
    if (account.id === 1) return { ...account, details: forCns };
    return account.id === 101 ? { ...account, details: forPatients, short: 'CCP' } : account;
  });
  saveBankAccounts(here, accounts);
  const printed = `<p>À virer sur le compte ${forPatients}</p>`;
  here.db.run`UPDATE doctors SET bank_details = ${printed} WHERE id = ${currentDoctorId(here.db)}`;
}

/** What a dietitian's patients pay themselves. */
function priceServices(here: DoctorData): void {
  const services = {
    PRIVE: ['Consultation sans ordonnance', '65,00'],
    MENU: ['Plan alimentaire de quatre semaines', '45,00'],
    ATELIER: ['Atelier de cuisine', '30,00'],
  } as const;
  for (const [code, [desc, coefficient]] of Object.entries(services))
    addOwnCode(here, { code, desc, coefficient, send_to_cns: false });
}

/** The sample list admits no suffix on C1, so the first template's check has something to show. */
function addCodes(here: DoctorData): void {
  addOwnCode(here, {
    code: 'RDV',
    desc: 'Rendez-vous non respecté',
    coefficient: '35,00',
    send_to_cns: false,
  });
  addOwnCode(here, { code: 'FRAIS', desc: 'Frais de rappel', coefficient: '10,00', send_to_cns: false });
  const templates = {
    'Consultation de nuit': [{ code: 'C1', prefixes: 'N' }],
    'Deux consultations': ['C1', 'C2'].map((code) => ({ code, prefixes: '' })),
  };
  for (const [name, codes] of Object.entries(templates))
    saveCodeTemplate(here, { name, codes: JSON.stringify(codes) });
}

/** Pays for some of the patients, and gets their invoices himself. */
function nameEmployer(here: DoctorData): void {
  const name = 'Transports Mosella S.à r.l.';
  addOtherPayer(here, {
    short_name: 'Mosella',
    address: `${name}\n8, rue de la Moselle\nL-6630 Wasserbillig`,
  });
  const { id } = insertPayerOrganization(here, {
    name,
    house_number: '8',
    address: 'rue de la Moselle',
    postal_code: '6630',
    city: 'Wasserbillig',
    country: 'Luxembourg',
    email: 'comptabilite@transports-mosella.example',
  });
  const drivers = here.db.all<{ id: number }>`
    SELECT id FROM patients WHERE birth_date BETWEEN date('now', '-58 years') AND date('now', '-24 years')
      AND insurance = 'CNS' ORDER BY id LIMIT 8`;
  for (const driver of drivers) setPatientPayerOrganizations(here, driver.id, [id]);
}
