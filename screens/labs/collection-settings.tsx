/*
 * Shows and changes how this computer collects laboratory results. The loaded answer is passed to
 * the sections as `view`, and they reload it after their changes instead of keeping a copy. The
 * main folder's form holds unsaved edits on top of `view`, while the checkboxes for doctors save
 * at once.
 */
import { Alert, Button, Checkbox, Switch, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { useDoctorName } from '../shell/context.ts';
import { DateField } from '../ui/forms/date-field.tsx';
import { Form } from '../ui/forms/form.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import type { CollectionProps } from './collection.ts';
import { FurtherFolders } from './further-folders.tsx';
import { LastRound } from './last-round.tsx';

export function RegiboxCollectionSettings({ readOnly }: { readOnly: boolean }) {
  const { t } = useTranslation();
  // Counts as stale at once, so opening the page again asks for the present state.
  const collection = useAnswer('get-regibox-collection', {}, { staleTime: 0 });
  return (
    <Answered by={collection}>
      {(view) => {
        // Without separate databases there is nothing to set, so the notice replaces all sections.
        if (!view.isAvailable)
          return (
            <Alert color="gray">
              {t(
                'regiboxPage.singleDatabase',
                'Une installation à une seule base de données ne récupère pas les résultats.',
              )}
            </Alert>
          );
        const props = { view, readOnly, reload: collection.refetch };
        return (
          <>
            <MainFolder {...props} />
            {view.doctors.length > 0 && <CollectedDoctors {...props} />}
            <FurtherFolders {...props} />
          </>
        );
      }}
    </Answered>
  );
}

function MainFolder({ view, readOnly, reload }: CollectionProps) {
  const { t } = useTranslation();
  // Holds only the fields that the user has touched. The others keep following `view` when it
  // reloads.
  const [edits, setEdits] = useState<{ path?: string; startFrom?: string | null }>({});
  const edit = (more: typeof edits) => setEdits((before) => ({ ...before, ...more }));
  // The defaults apply to undefined alone. A date that the user cleared is null and stays empty
  // instead of jumping back to the stored one. If no date is stored, today is proposed, and as it
  // differs from the stored value it can be saved right away.
  const { path = view.path, startFrom = view.startFrom ?? localDay() } = edits;
  // Reloads after a failure too, so that the form is compared with what is really stored.
  const save = useAction('set-regibox-collection', { onSettled: () => reload() });
  const browse = useAction('choose-regibox-folder', {
    // An empty answer leaves the typed path alone.
    onSuccess: (chosen) => chosen && edit({ path: chosen }),
  });
  // Null without a start date, which keeps both the form and the switch from sending an incomplete
  // setting.
  const input = startFrom && { path, startFrom };
  // Compares by identity, since each edit makes a new object. If the user types while a save is
  // running, `now` is no longer the `edits` that were sent, and the newer text stays.
  const forgetEdits = { onSuccess: () => setEdits((now) => (now === edits ? {} : now)) };

  return (
    <Section title={t('regiboxPage.collection', 'Récupération des résultats')}>
      <Switch
        label={t('regiboxPage.collectOnComputer', 'Récupérer les résultats sur ce poste, chaque minute')}
        checked={view.enabled}
        disabled={readOnly || save.isPending || (!view.enabled && !startFrom)}
        onChange={() => {
          // Switching off sends nothing but the switch, so unsaved edits remain in the form.
          // Switching on saves the path and date along with it, so collection starts with what is
          // on screen.
          if (view.enabled) save.mutate({ enabled: false });
          else if (input) save.mutate({ ...input, enabled: true }, forgetEdits);
        }}
      />
      <Form
        submit={t('regiboxPage.save', 'Enregistrer')}
        onSubmit={() => input && save.mutateAsync(input, forgetEdits)}
        isBusy={save.isPending}
        isComplete={!readOnly && (path !== view.path || startFrom !== view.startFrom)}
        beside={
          !readOnly && (
            <Button variant="default" loading={browse.isPending} onClick={() => browse.mutate({})}>
              {t('regiboxPage.browse', 'Parcourir…')}
            </Button>
          )
        }
      >
        <DateField
          means="lastOrSoon"
          label={t('regiboxPage.folderStartFrom', 'À partir du')}
          required
          w="10rem"
          disabled={readOnly}
          value={startFrom}
          onChange={(day) => edit({ startFrom: day })}
        />
        <TextInput
          label={t('regiboxPage.folder', 'Dossier de Regibox')}
          placeholder={t('regiboxPage.pasteFolderPath', 'Collez le chemin du dossier')}
          disabled={readOnly}
          value={path}
          error={
            path &&
            path === view.path &&
            !view.found &&
            t('regiboxPage.folderNotFound', 'Ce dossier est introuvable.')
          }
          onChange={(event) => edit({ path: event.currentTarget.value })}
        />
      </Form>
      {view.enabled && !readOnly && <LastRound />}
    </Section>
  );
}

/**
 * The boxes have no state of their own: a click sends the opposite of what `view` says, and the
 * tick moves once `view` is reloaded.
 */
function CollectedDoctors({ view, readOnly, reload }: CollectionProps) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const exclude = useAction('set-regibox-doctor-excluded', { onSettled: () => reload() });
  // If the main folder wasn't found, nothing is said about subfolders, because their absence would
  // prove nothing. If it was found, an empty list means that none bears the doctor's code.
  const foldersText = (folders: string[]) =>
    view.found &&
    (folders.join(', ') || t('regiboxPage.noFolder', 'Aucun sous-dossier ne porte son code prestataire'));
  return (
    <Section title={t('regiboxPage.collectForDoctors', 'Récupérer pour')}>
      {view.doctors.map(({ code, folders }) => {
        const isExcluded = view.excluded.includes(code);
        return (
          <Checkbox
            key={code}
            label={nameOf(code)}
            description={
              isExcluded ? t('regiboxPage.notCollected', 'Non récupéré sur ce poste') : foldersText(folders)
            }
            disabled={readOnly}
            checked={!isExcluded}
            onChange={() => exclude.mutate({ code, excluded: !isExcluded })}
          />
        );
      })}
      {view.others.length > 0 && (
        <Text c="dimmed">
          {t('regiboxPage.notOnThisComputer', 'Médecins absents de ce poste : {{folders}}', {
            folders: view.others.join(', '),
          })}
        </Text>
      )}
    </Section>
  );
}
