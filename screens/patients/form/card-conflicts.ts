/*
 * Supplies the label, and for grouped fields a readable value, when two people changed the same
 * card or payer. Each describer takes the translator first and returns a lookup by field name, so
 * the table is built once per call. A `show` function receives a whole group and turns it into one
 * line; cards and payers share `shownAddress` for this.
 */
import type { TFunction } from 'i18next';
import { printedDay } from '#shared/dates.ts';
import { type Addressee, addressLines, joined } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import type { DescribedField } from '../../ui/edit/use-record-edit.ts';
import type { CardField, CardValues } from './card-values.ts';

/** Names a field of a card, or a group of them, that two people changed. */
export const describeCardField = (t: TFunction) => {
  const sexes: Record<string, string> = {
    female: t('common.female', 'Féminin'),
    male: t('common.male', 'Masculin'),
  };
  // The record type demands an entry for every field or group, so a field added to the card
  // doesn't compile until it is named here.
  const fields: Record<CardField, DescribedField> = {
    number: {
      name: t('addOrUpdatePatient.matricule', 'Matricule'),
      // A typed matricule is shown alone. Without one, the unique number and the birth date
      // together tell the two versions apart.
      show: (group) => {
        const { matricule, uniqueNumber, birthDate } = group as CardValues;
        return matricule ? formatMatricule(matricule) : joined(' · ', uniqueNumber, printedDay(birthDate));
      },
    },
    title: {
      name: t('addOrUpdatePatient.title', 'Titre'),
      show: (group) => {
        // An empty sex has no entry in `sexes`, so `joined` gets undefined in its place.
        const { title, sex } = group as CardValues;
        return joined(' · ', title, sexes[sex]);
      },
    },
    address: {
      name: t('patients.address', 'Adresse'),
      show: (group) => {
        // The form's camel-case keys are renamed to those an `Addressee` has; the rest pass
        // through unchanged.
        const { postalCode: postal_code, houseNumber: house_number, ...address } = group as CardValues;
        return shownAddress({ ...address, postal_code, house_number });
      },
    },
    surname: { name: t('addOrUpdatePatient.surname', 'Nom') },
    maidenName: { name: t('addOrUpdatePatient.maidenName', 'Nom de naissance') },
    name: { name: t('addOrUpdatePatient.name', 'Prénom') },
    phone: { name: t('addOrUpdatePatient.phone', 'Téléphone') },
    additionalPhone: { name: t('addOrUpdatePatient.additionalPhone', 'Autre téléphone') },
    email: { name: t('addOrUpdatePatient.email', 'E-mail') },
    insurance: { name: t('addOrUpdatePatient.insurance', 'Caisse de maladie') },
    additionalInsurance: { name: t('addOrUpdatePatient.additionalInsurance', 'Assurance complémentaire') },
  };
  // The cast isn't checked at run time: the name has to be a key of the table, or the result is
  // undefined.
  return (field: string): DescribedField => fields[field as CardField];
};

/** The same for an organisation that pays. */
export const describePayerField = (t: TFunction) => {
  const fields: Record<string, DescribedField> = {
    name: { name: t('payerOrganizations.name', 'Nom') },
    email: { name: t('addOrUpdatePatient.email', 'E-mail') },
    phone: { name: t('addOrUpdatePatient.phone', 'Téléphone') },
    address: {
      name: t('patients.address', 'Adresse'),
      show: (group) => shownAddress(group as Addressee),
    },
  };
  return (field: string): DescribedField => fields[field]!;
};

/**
 * Drops the first of the address lines and puts the country last, all on one line.
 */
const shownAddress = (address: Addressee): string =>
  joined(', ', ...addressLines(address).slice(1), address.country);
