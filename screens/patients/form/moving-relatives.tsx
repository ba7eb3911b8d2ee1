/*
 * Shows a checkbox for each relative's card, so that the user can choose who moves along with the
 * patient. It loads the cards by id, compares each address with the one the patient had before,
 * and reports the ticked ids to the caller, who holds them. Nothing is saved from here.
 */
import { Checkbox, Stack, Text } from '@mantine/core';
import { keepPreviousData } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { addressLines, fullName, joined } from '#shared/documents/people.ts';
import { useAnswer } from '../../data/operations.ts';
import { Answered } from '../../ui/pages/states.tsx';
import { numberOf } from '../search/patient-line.tsx';
import { type Address, addressOfCard, isSameAddress } from './card-values.ts';

interface Props {
  /** The relatives who have a card. */
  relatives: readonly number[];
  /** Where the patient lived. */
  before: Address;
  /**
   * The ids of the ticked relatives. The checkbox group works with strings, so they are converted
   * on the way in and out.
   */
  value: readonly number[];
  onChange(movers: number[]): void;
}

/**
 * Asks who gets the patient's new address too. Nobody is ticked at first: a daughter leaves her parents. Those who lived
 * with him come first.
 */
export function MovingRelatives({ relatives, before, value, onChange }: Props) {
  const { t } = useTranslation();
  // When the list of relatives changes, the previous cards stay on show until the new answer
  // arrives.
  const cards = useAnswer(
    'get-patients-by-ids',
    { ids: [...relatives] },
    { placeholderData: keepPreviousData },
  );
  // The sort below reads this as 1 or 0. A card that lived here, compared with one that didn't,
  // gives 0 - 1 = -1 and goes first; equal cards keep their order, and ticking moves nothing.
  const livedHere = (card: Parameters<typeof addressOfCard>[0]) => isSameAddress(addressOfCard(card), before);
  return (
    <Answered by={cards}>
      {(found) => (
        <Checkbox.Group
          label={t('addOrUpdatePatient.moveFamily', 'Donner aussi cette adresse à')}
          value={value.map(String)}
          onChange={(chosen) => onChange(chosen.map(Number))}
        >
          <Stack gap="xs" mt="xs">
            {found
              .toSorted((one, other) => +livedHere(other) - +livedHere(one))
              .map((card) => (
                <Checkbox
                  key={card.id}
                  value={String(card.id)}
                  label={
                    <>
                      {fullName(card)}{' '}
                      <Text span c="dimmed">
                        {joined(
                          ', ',
                          // A grandfather and his grandson may share name and address.
                          found.some((other) => other !== card && fullName(other) === fullName(card))
                            ? numberOf(card)
                            : '',
                          ...addressLines({ ...card, postal_code: card.postalCode }).slice(1),
                        )}
                      </Text>
                    </>
                  }
                />
              ))}
          </Stack>
        </Checkbox.Group>
      )}
    </Answered>
  );
}
