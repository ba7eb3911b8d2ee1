import { Alert, Button, Group, Radio, Stack, Text, Textarea, Title } from '@mantine/core';
import { modals } from '@mantine/modals';
import i18next from 'i18next';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatConflictTime, mergeFixedDataTexts } from '#shared/records/text-conflict.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { makeRequest } from '../../data/operations.ts';
import { Form } from '../../ui/form.tsx';
import type { Texts } from '../store/drafts.ts';
import type { Conflict } from '../store/fixed-texts.ts';
import classes from './fixed-data.module.css';

type NamedConflict = Conflict & { name: string };

/** Returns the text to keep for each type. */
export const openFixedDataConflictsDialog = (
  patientName: string,
  conflicts: NamedConflict[],
): Promise<Texts> =>
  openUntilAnswered(
    i18next.t('fixedDataConflicts.title', 'Données fixes modifiées sur un autre poste'),
    (answer) => <FixedDataConflictsDialog patientName={patientName} conflicts={conflicts} onDone={answer} />,
  );

interface NotSaved {
  patientName: string;
  fields: { typeId: number; name: string; text: string }[];
  error: unknown;
  retry(): Promise<unknown>;
  /** The record is still open, so the user may stay in it. */
  canStay: boolean;
}
type Outcome = 'saved' | 'discarded' | 'stayed';

export const openFixedDataNotSavedDialog = (notSaved: NotSaved): Promise<Outcome> =>
  openUntilAnswered(i18next.t('fixedDataLeaveError.title', 'Données fixes non enregistrées'), (answer) => (
    <FixedDataNotSavedDialog {...notSaved} onDone={answer} />
  ));

export const saveErrorText = (error: unknown): string =>
  connectionProblemOf(error)
    ? i18next.t('fixedDataSave.error', 'Non enregistré (connexion au serveur). Réessayez.')
    : i18next.t('fixedDataSave.errorGeneric', 'Non enregistré. Réessayez.');

/** These dialogs belong to the window, not to the page: a save can outlive the record that began it. */
function openUntilAnswered<Answer>(
  title: string,
  content: (answer: (value: Answer) => void) => ReactNode,
): Promise<Answer> {
  if (!document.hasFocus()) makeRequest('show-window', {}).catch(() => {});
  return new Promise((resolve) => {
    const id = modals.open({
      title,
      size: 'lg',
      withCloseButton: false,
      closeOnEscape: false,
      closeOnClickOutside: false,
      children: content((value) => {
        modals.close(id);
        resolve(value);
      }),
    });
  });
}

function FixedDataConflictsDialog(props: {
  patientName: string;
  conflicts: NamedConflict[];
  onDone(texts: Texts): void;
}) {
  const { t } = useTranslation();
  const [answers, setAnswers] = useState(() =>
    props.conflicts.map((conflict) => ({
      ...conflict,
      choice: 'merge',
      merged: mergeFixedDataTexts(conflict.theirs, conflict.mine),
    })),
  );
  const change = (typeId: number, changes: { choice?: string; merged?: string }) =>
    setAnswers(answers.map((answer) => (answer.typeId === typeId ? { ...answer, ...changes } : answer)));
  const finish = () => {
    const texts = answers.map(({ typeId, choice, theirs, mine, merged }) => [
      typeId,
      { accept: theirs, refuse: mine }[choice] ?? merged,
    ]);
    props.onDone(Object.fromEntries(texts));
  };
  return (
    <Form submit={t('fixedDataConflicts.save', 'Enregistrer')} onSubmit={finish}>
      <div>
        <Text fw={600}>{props.patientName}</Text>
        <Text>
          {t(
            'fixedDataConflicts.intro',
            'Quelqu’un a modifié ce texte pendant que vous écriviez. Choisissez ce qui doit rester.',
          )}
        </Text>
      </div>
      {answers.map(({ typeId, name, choice, theirs, mine, merged, changedHere, changedAt }) => {
        const time = formatConflictTime(changedAt);
        const keepTheirs = t('fixedDataConflicts.keepTheirs', 'Garder l’autre version');
        const keepMine = changedHere
          ? t('fixedDataConflicts.keepMine', 'Garder ma version')
          : t('fixedDataConflicts.restoreBefore', 'Rétablir le texte d’avant');
        const merge = t('fixedDataConflicts.merge', 'Fusionner les deux');
        return (
          <Radio.Group
            key={typeId}
            label={name}
            value={choice}
            onChange={(choice) => change(typeId, { choice })}
          >
            <div className={classes.choices}>
              <Choice value="accept" label={time ? `${keepTheirs} (${time})` : keepTheirs}>
                <StoredText text={theirs} />
              </Choice>
              <Choice value="refuse" label={keepMine}>
                <StoredText text={mine} />
              </Choice>
              <Choice value="merge" label={merge}>
                {choice === 'merge' && (
                  <Textarea
                    autosize
                    minRows={2}
                    aria-label={merge}
                    value={merged}
                    onChange={({ currentTarget }) => change(typeId, { merged: currentTarget.value })}
                  />
                )}
              </Choice>
            </div>
          </Radio.Group>
        );
      })}
    </Form>
  );
}

function Choice({ value, label, children }: { value: string; label: string; children: ReactNode }) {
  return (
    <div className={classes.choice}>
      <Radio value={value} label={label} data-autofocus={value === 'merge' || undefined} />
      {children}
    </div>
  );
}

function StoredText({ text }: { text: string }) {
  const { t } = useTranslation();
  return text.trim() ? (
    <Text className={classes.text}>{text}</Text>
  ) : (
    <Text c="dimmed">{t('fixedDataConflicts.empty', '(vide)')}</Text>
  );
}

function FixedDataNotSavedDialog(props: NotSaved & { onDone(outcome: Outcome): void }) {
  const { t } = useTranslation();
  const [error, setError] = useState(props.error);
  const [isRetrying, setRetrying] = useState(false);
  async function retry() {
    setRetrying(true);
    await props.retry().then(() => props.onDone('saved'), setError);
    setRetrying(false);
  }
  return (
    <Stack>
      <div>
        <Text fw={600}>{props.patientName}</Text>
        <Text>
          {props.canStay
            ? t(
                'fixedDataLeaveError.message',
                'Ce qui a été écrit dans les données fixes n’a pas pu être enregistré. Si vous quittez le dossier maintenant, ce texte sera perdu. Vérifiez la connexion au serveur et réessayez.',
              )
            : t('fixedDataNotSaved.message', 'Ces textes n’ont pas pu être enregistrés dans son dossier.')}
        </Text>
      </div>
      {props.fields.map(({ typeId, name, text }) => (
        <div key={typeId}>
          <Title order={3}>{name}</Title>
          <StoredText text={text} />
        </div>
      ))}
      <Alert color="red">{saveErrorText(error)}</Alert>
      <Group justify="end" gap="sm">
        <Button variant="default" disabled={isRetrying} onClick={() => props.onDone('discarded')}>
          {props.canStay
            ? t('fixedDataLeaveError.leave', 'Quitter sans enregistrer')
            : t('fixedDataNotSaved.discard', 'Abandonner ces textes')}
        </Button>
        {props.canStay && (
          <Button variant="default" disabled={isRetrying} onClick={() => props.onDone('stayed')}>
            {t('fixedDataLeaveError.stay', 'Rester dans le dossier')}
          </Button>
        )}
        <Button data-autofocus loading={isRetrying} onClick={retry}>
          {t('ui.retry', 'Réessayer')}
        </Button>
      </Group>
    </Stack>
  );
}
