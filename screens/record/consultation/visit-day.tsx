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
  const usual = visit.usualMoment;
  // It may have been begun on one day, and typed on another.
  const earlier = [...new Set([visit.begunEarlier, usual])].flatMap((moment) => moment ?? []);
  const isSaving = useSlice(visit, (state) => state.isSaving);
  const [chosen, setChosen] = useState('');
  const choose = (createdAt: string) => {
    setChosen(createdAt);
    save(createdAt);
  };
  return (
    <>
      {earlier.map((moment) => (
        <Button
          key={moment}
          data-autofocus={(hasFocus && moment === usual) || undefined}
          variant={hasFocus && moment === usual ? 'filled' : 'default'}
          loading={isSaving && chosen === moment}
          onClick={() => choose(moment)}
        >
          {t('visitDay.earlier', 'Au {{day}}', { day: printedDay(moment.slice(0, 10)) })}
        </Button>
      ))}
      <Button
        data-autofocus={(hasFocus && !usual) || undefined}
        variant={hasFocus && !usual ? 'filled' : 'default'}
        loading={isSaving && !earlier.includes(chosen)}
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
