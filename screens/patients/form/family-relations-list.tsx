/*
 * Shows which family relations of a dossier are going to be removed, and which invoices change
 * their addressee with them. `RelationsLimitation` is a separate note on the relations that stay.
 * Both components only display; neither changes any data.
 */
import { List, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { fullName, joined } from '#shared/documents/people.ts';
import type { AnswerOf } from '../../data/operations.ts';
import { relationName } from './relation-names.ts';

/**
 * Taken from one error case of the operation's answer, so the list follows that answer's shape
 * without a second definition.
 */
type Relations = Extract<AnswerOf<'restore-patient'>, { error: 'appAccountHeld' }>['holderFamilyRelations'];

/** The relations that a card loses with its app account, and the invoices that would then go elsewhere. */
export function FamilyRelationsList({ relations, dossier }: { relations: Relations; dossier: string }) {
  const { t } = useTranslation();
  // Stands after the hook, which has to run at every render. Without it, an empty list would leave
  // the heading with nothing below.
  if (!relations.length) return null;
  // The keys are the values of `invoicesAddressedVia`, which picks the sentence below. A relation
  // without that value gets no line about invoices.
  const invoices = {
    relative: t(
      'calendarLinks.invoicesOfRelativeToNamedDossier',
      'Ses factures sont adressées à {{dossier}}.',
      { dossier },
    ),
    dossier: t(
      'calendarLinks.invoicesOfNamedDossierToRelative',
      'Les factures de {{dossier}} lui sont adressées.',
      { dossier },
    ),
  };
  return (
    <>
      <Text mt="xs">
        {t(
          'calendarLinks.targetFamilyRelationsRemoved',
          'Ces liens de famille de {{dossier}} seront supprimés :',
          { dossier },
        )}
      </Text>
      <List>
        {relations.map(({ relationId, relationType, surname, maidenName, name, invoicesAddressedVia }) => (
          <List.Item key={relationId}>
            {joined(' · ', fullName({ surname, maidenName, name }), relationName(t, relationType))}
            {invoicesAddressedVia && (
              <Text c="var(--mantine-color-orange-text)">{invoices[invoicesAddressedVia]}</Text>
            )}
          </List.Item>
        ))}
      </List>
    </>
  );
}

export function RelationsLimitation() {
  const { t } = useTranslation();
  return (
    <Text size="sm" c="dimmed">
      {t(
        'calendarLinks.familyRelationsLimitation',
        'Seuls les liens de famille venus de ce compte sont supprimés. Ceux qui ont été saisis au cabinet restent.',
      )}
    </Text>
  );
}
