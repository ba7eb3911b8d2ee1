import { Button, Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localMoment, printedDay } from '#shared/dates.ts';
import { useSlice } from '../../data/observable.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import type { Visit } from '../store/visit.ts';

/** `save` gets the chosen moment, in local time. */
interface Props {
  visit: Visit;
  save(createdAt: string): void;
}

/** The buttons that save a visit of an earlier day, under that day or as today's. */
export function VisitDayButtons({ visit, save, hasFocus }: Props & { hasFocus: boolean }) {
  const { t } = useTranslation();
  const begun = visit.begunEarlier;
  const isOfToday = visit.usualMoment === undefined;
  const isSaving = useSlice(visit, (state) => state.isSaving);
  const [chosen, setChosen] = useState('');
  const choose = (createdAt: string) => {
    setChosen(createdAt);
    save(createdAt);
  };
  return (
    <>
      {begun && (
        <Button
          data-autofocus={(hasFocus && !isOfToday) || undefined}
          variant={hasFocus && !isOfToday ? 'filled' : 'default'}
          loading={isSaving && chosen === begun}
          onClick={() => choose(begun)}
        >
          {t('visitDay.earlier', 'Au {{day}}', { day: printedDay(begun.slice(0, 10)) })}
        </Button>
      )}
      <Button
        data-autofocus={(hasFocus && isOfToday) || undefined}
        variant={hasFocus && isOfToday ? 'filled' : 'default'}
        loading={isSaving && chosen !== begun}
        onClick={() => choose(localMoment())}
      >
        {t('visitDay.today', 'Aujourd’hui')}
      </Button>
    </>
  );
}

/** Asks for the day of a visit that was begun before today. */
export function VisitDayDialog({ visit, save, onClose }: Props & { onClose(): void }) {
  const { t } = useTranslation();
  return (
    <Dialog title={t('visitDay.title', 'Enregistrer la consultation')} onClose={onClose}>
      <Stack>
        <Text>
          {t('visitDay.question', 'Elle a été commencée un autre jour. Sous quelle date l’enregistrer ?')}
        </Text>
        <Group justify="end" gap="sm">
          <VisitDayButtons visit={visit} save={save} hasFocus />
        </Group>
      </Stack>
    </Dialog>
  );
}
