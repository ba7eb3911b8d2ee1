/*
 * Sums up in one paragraph which entries of a list were left out, with a count for each reason,
 * and which lines have a stray quote. If adults were left out, a link leads back to the euro2002
 * page with the option to include them. Of the lines only the first MOST_LINES are named: 12 lines
 * give ten numbers and "…", exactly ten give no "…".
 */
import { Anchor, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { text } from '../../data/text.ts';
import { listKinds } from './kinds.ts';
import type { ReviewedList } from './review-page.tsx';

/**
 * The keys are the reason codes in leftOut, and their order is that of the sentences. A code
 * without an entry here isn't mentioned.
 */
const reasons = {
  'without-number': text('personLists.withoutNumber', 'Sans matricule, donc laissés de côté : {{count}}.'),
  'without-name': text('personLists.withoutName', 'Sans nom, donc laissés de côté : {{count}}.'),
  unreadable: text('personLists.unreadable', 'Fichiers illisibles : {{count}}.'),
  'never-seen': text('patientsDoctenaImport.neverSeen', 'Jamais venus au cabinet : {{count}}.'),
  'shared-mailboxes': text(
    'patientsDoctenaImport.sharedMailboxes',
    'Adresses e-mail de plusieurs personnes, non reprises : {{count}}.',
  ),
  adult: text('personLists.adults', 'Adultes laissés de côté : {{count}}.'),
};

/** How many lines are named. */
const MOST_LINES = 10;

/** How many entries of the list aren't in the review, and why. Lines that may have been misread are named. */
export function LeftOut({ of: { leftOut, strayQuotes = [] } }: { of: ReviewedList }) {
  const { t } = useTranslation();
  // Drops reasons that are missing as well as those with a count of 0.
  const entries = Object.entries(reasons).filter(([reason]) => leftOut[reason]);
  if (!entries.length && !strayQuotes.length) return null;
  return (
    <Text c="dimmed" mb="md">
      {entries.map(([reason, { key, french }]) => `${t(key, french, { count: leftOut[reason] })} `)}
      {leftOut.adult && (
        <Anchor component={Link} to={listKinds.euro2002.path} state={{ withAdults: true }} underline="always">
          {t('personLists.withAdults', 'Les reprendre aussi')}
        </Anchor>
      )}
      {strayQuotes.length > 0 &&
        t('personLists.strayQuotes', 'Guillemet isolé, à vérifier dans la liste : ligne {{lines}}.', {
          lines: strayQuotes.slice(0, MOST_LINES).join(', ') + (strayQuotes.length > MOST_LINES ? '…' : ''),
        })}
    </Text>
  );
}
