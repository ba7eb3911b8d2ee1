import { localDay } from '#shared/dates.ts';
import { capitalised, countryOfPostalCode, importPostalCode } from '#shared/imports/card.ts';
import { emptyPerson, type ListPerson } from '#shared/imports/lists/person.ts';
import { gestomedCard } from '../gestomed/card.ts';
import { type Columns, recordList } from './record-list.ts';
import { filled, numberOf, personOfCard } from './values.ts';

const DOS_TEXTS = 850;

/** The patients of Euro2002. Unless the user wants the adults too, only children are taken. */
export const euro2002 = recordList({
  needs: 'MATRIC',
  codePage: DOS_TEXTS,
  personOf(record, { withAdults }) {
    if (!record.MATRIC) return 'without-number';
    return !withAdults && isAdult(record.DNAIS) ? 'adult' : euro2002Person(record);
  },
});

/** A birth date without a year, month and day says nothing, so the person counts as a child. */
function isAdult(bornOn = '', today = localDay()): boolean {
  const [, year, month, day] = /^(\d{4})(\d{2})(\d{2})$/.exec(bornOn.replaceAll('-', '')) ?? [];
  return year !== undefined && `${Number(year) + 18}-${month}-${day}` < today;
}

function euro2002Person(record: Columns): ListPerson {
  const { MATRIC = '', CAIS = '', RUE = '', NURUE = '', PAYS = '', SEXE } = record;
  // The number's last two digits stand in the field of the insurance.
  const isSplit = /^\d{2}$/.test(CAIS);
  return {
    ...emptyPerson,
    matricule: numberOf(isSplit ? `${MATRIC}${CAIS}` : MATRIC),
    insurance: isSplit ? '' : CAIS,
    defaults: { insurance: isSplit ? 'CNS' : '' },
    name: record.PNOMP ?? '',
    maidenName: record.NOMJF ?? '',
    surname: record.NOMP ?? '',
    address: NURUE ? `${RUE}, ${NURUE}` : RUE,
    postalCode: importPostalCode(record.CPOSTAL),
    city: record.VILLE ?? '',
    country: capitalised(PAYS),
    phones: filled(record.TEL),
    title: SEXE === '1' ? 'Monsieur' : SEXE === '2' ? 'Madame' : '',
    emails: filled(record.EMAIL),
  };
}

/** The table "clients" of Gestomed. */
export const gestomed = recordList({
  needs: 'MATRICULE',
  codePage: DOS_TEXTS,
  personOf: (record) => (record.MATRICULE ? gestomedPerson(record) : 'without-number'),
});

function gestomedPerson(record: Columns): ListPerson {
  const { country, ...person } = personOfCard(gestomedCard(record));
  return { ...person, country: countryOfPostalCode(record.CODE_POST), defaults: { country } };
}
