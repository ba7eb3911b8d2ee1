/*
 * One request, `get-nomenclature`, feeds a summary in two lines beside a button. The first line
 * names the version of the list and the day from which it is valid, or says that the acts and
 * prices are examples. The second gives the number of acts and tells whether they were loaded from
 * a file or shipped with the program. The button opens the dialog that loads another list.
 */
import { Button, Group, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownCount } from '../data/numbers.ts';
import { useAnswer } from '../data/operations.ts';
import { Answered } from '../ui/pages/states.tsx';
import { NomenclatureModal } from './nomenclature-modal.tsx';

/** Shows which list of acts is in use, and since when. */
export function NomenclatureInUse() {
  const { t } = useTranslation();
  // Two fields of the answer choose the wording independently: `sample` picks the first line,
  // `loadedAt` the second. An answer with `sample` set and no `loadedAt` therefore reads as
  // examples that were shipped with the program, and its `version` and `validFrom` aren't shown.
  const list = useAnswer('get-nomenclature', {});
  // The dialog is mounted only while this is true, so nothing from an earlier opening is left in
  // it. Its `onClose` is what sets this back.
  const [isLoading, setLoading] = useState(false);
  return (
    <Answered by={list} height="5.3rem">
      {({ sample, version, validFrom, acts, loadedAt }) => (
        <Group justify="space-between">
          <div>
            <Text fw={500}>
              {sample
                ? t('invoiceStep1.sample', 'Les actes et leurs prix sont des exemples.')
                : t('nomenclature.inUse', 'Liste {{version}}, valable depuis le {{day}}', {
                    version,
                    day: printedDay(validFrom),
                  })}
            </Text>
            <Text c="dimmed">
              {loadedAt
                ? t('nomenclature.loadedAt', '{{acts}} actes, chargés le {{day}}', {
                    acts: shownCount(acts),
                    day: printedDay(loadedAt),
                  })
                : t('nomenclature.shipped', '{{acts}} actes, livrés avec le programme', {
                    acts: shownCount(acts),
                  })}
            </Text>
          </div>
          <Button variant="default" onClick={() => setLoading(true)}>
            {t('invoiceStep1.loadOfficial', 'Charger la liste officielle')}
          </Button>
          {isLoading && <NomenclatureModal onClose={() => setLoading(false)} />}
        </Group>
      )}
    </Answered>
  );
}
