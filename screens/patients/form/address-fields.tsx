/*
 * Draws the address row of a form and lets one chosen suggestion fill postal code, town and street
 * together. The addresses of two queries are merged into one list, which `suggester` searches for
 * whichever of the three fields is being typed in. The component keeps no values of its own: every
 * edit goes to the parent as a partial change.
 */
import { Autocomplete, type ComboboxParsedItem, TextInput } from '@mantine/core';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { countryOptions, isLuxembourgCountry } from '#shared/countries.ts';
import { foldName } from '#shared/patients/names.ts';
import { useAnswer } from '../../data/operations.ts';
import { FormRow } from '../../ui/forms/form-row.tsx';
import type { Address } from './card-values.ts';

/** An address in Luxembourg is known from its postal code: choosing it fills town and street. */
export function AddressFields({
  value,
  onChange,
}: {
  value: Address;
  onChange(change: Partial<Address>): void;
}) {
  const { t } = useTranslation();
  const ofPatients = useAnswer('get-known-addresses', {}).data;
  // Infinite times keep this list from going stale or being dropped from the cache when the form
  // closes, so opening another form reuses it.
  const ofRegister = useAnswer('fetch-addresses-data', {}, { staleTime: Infinity, gcTime: Infinity }).data;
  // The patients' addresses come first: they are the likeliest.
  const known = useMemo(
    () => [...new Set([...(ofPatients ?? []), ...(ofRegister ?? [])])],
    [ofPatients, ofRegister],
  );
  // The function remembers the folded addresses between calls. Creating it anew at each render
  // would lose them, so it only changes with the list.
  const suggest = useMemo(() => suggester(known), [known]);
  const field = (key: 'postalCode' | 'city' | 'address') => ({
    data: isLuxembourgCountry(value.country) ? suggest(value[key]) : [],
    // `suggest` has already matched and capped the options. The field's default filter would match
    // them a second time by its own rules.
    filter: ({ options }: { options: ComboboxParsedItem[] }) => options,
    value: value[key],
    // Runs for typing and for choosing alike. Choosing "Mersch, 7500, rue de la Gare" sends all
    // three values if that exact text is known and the country is Luxembourg; typing "Mer" changes
    // this field only.
    onChange: (typed: string) => {
      const [city, postalCode, address, ...more] = typed.split(', ');
      const isSuggestion = isLuxembourgCountry(value.country) && known.includes(typed) && more.length === 0;
      onChange(isSuggestion ? { city, postalCode, address } : { [key]: typed });
    },
    comboboxProps: { width: '24rem', position: 'bottom-start' as const },
    autoComplete: 'off',
  });
  return (
    <FormRow spans={[2, 3, 4, 1, 2]}>
      <Autocomplete label={t('addOrUpdatePatient.postalCode', 'Code postal')} {...field('postalCode')} />
      <Autocomplete label={t('addOrUpdatePatient.city', 'Localité')} {...field('city')} />
      <Autocomplete label={t('addOrUpdatePatient.address', 'Rue')} {...field('address')} />
      <TextInput
        label={t('addOrUpdatePatient.houseNumber', 'Numéro')}
        value={value.houseNumber}
        onChange={(event) => onChange({ houseNumber: event.currentTarget.value })}
        autoComplete="off"
      />
      <Autocomplete
        label={t('addOrUpdatePatient.country', 'Pays')}
        data={countryNames}
        limit={12}
        value={value.country}
        onChange={(country) => onChange({ country })}
        autoComplete="off"
      />
    </FormRow>
  );
}

/** Returns the first addresses that contain a text. Passing all of them to the field would rescan them at each key. */
function suggester(known: readonly string[]): (typed: string) => string[] {
  // Filled by index as searches reach an address, so each one is folded once at most.
  const folded: string[] = [];
  return (typed) => {
    const wanted = foldName(typed);
    const found: string[] = [];
    // Stops at twelve matches, in list order, which is why earlier addresses win.
    for (let at = 0; at < known.length && found.length < 12; at++) {
      folded[at] ??= foldName(known[at]!);
      if (folded[at]!.includes(wanted)) found.push(known[at]!);
    }
    return found;
  };
}

/**
 * Cuts the two-character code at the end: "Belgique (BE)" becomes "Belgique".
 */
const countryNames = countryOptions().map((option) => option.replace(/ \(..\)$/, ''));
