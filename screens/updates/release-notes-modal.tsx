/*
 * Shows release notes in a dialog, newest or oldest first as the caller's choose function returns
 * them. The dialog hands the query answer to Answered, which passes the loaded notes on; choose
 * then picks the versions, and Versions draws them. The user can narrow the list to one module, a
 * choice that lives in Versions and is gone once it unmounts.
 */
import { Anchor, Badge, Button, Divider, Group, Stack, Text } from '@mantine/core';
import type { UseQueryResult } from '@tanstack/react-query';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Language } from '#shared/languages.ts';
import {
  type ReleaseModule,
  type ReleaseNotesVersion,
  releaseModules,
} from '#shared/updates/release-notes.ts';
import { dateInWords } from '../data/date-words.ts';
import { type Text as Translated, text } from '../data/text.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered } from '../ui/pages/states.tsx';
import classes from './release-notes.module.css';

/**
 * Label and badge colour of a module, used by the filter buttons and by the notes themselves. The
 * Record type makes the compiler ask for an entry when a module is added.
 */
const modules: Record<ReleaseModule, { label: Translated; color: string }> = {
  general: { label: text('releaseNotes.modules.general', 'Général'), color: 'gray' },
  patients: { label: text('releaseNotes.modules.patients', 'Patients'), color: 'blue' },
  record: { label: text('releaseNotes.modules.record', 'Dossier'), color: 'teal' },
  agenda: { label: text('releaseNotes.modules.agenda', 'Agenda'), color: 'grape' },
  billing: { label: text('releaseNotes.modules.billing', 'Facturation'), color: 'orange' },
  documents: { label: text('releaseNotes.modules.documents', 'Documents'), color: 'cyan' },
  communication: { label: text('releaseNotes.modules.communication', 'Messages'), color: 'indigo' },
  ai: { label: text('releaseNotes.modules.ai', 'IA'), color: 'pink' },
};

interface Props {
  title: string;
  /**
   * The whole query result rather than its data, so that waiting and failure can be shown inside
   * the dialog.
   */
  answer: UseQueryResult<ReleaseNotesVersion[]>;
  /**
   * Picks and orders the versions. It runs again whenever the notes are drawn, so it must leave
   * the array it is given unchanged.
   */
  choose(notes: ReleaseNotesVersion[]): ReleaseNotesVersion[];
  /**
   * Adds a link to the installer beside a version, provided that its downloads have an entry for
   * this system's file extension.
   */
  showDownloads?: boolean;
  onClose(): void;
}

/** What each version brought. */
export function ReleaseNotesModal({ title, answer, choose, showDownloads = false, onClose }: Props) {
  return (
    <Dialog size="form" title={title} onClose={onClose}>
      <Answered by={answer}>
        {(notes) => <Versions versions={choose(notes)} showDownloads={showDownloads} />}
      </Answered>
    </Dialog>
  );
}

/** All of them, or those of one part of the application. */
function Versions({ versions, showDownloads }: { versions: ReleaseNotesVersion[]; showDownloads: boolean }) {
  const { t, i18n } = useTranslation();
  // Null stands for all modules.
  const [chosen, choose] = useState<ReleaseModule | null>(null);
  // Modules that have at least one note, in the order of releaseModules. It looks at all versions
  // and not at the filtered ones, or the other buttons would vanish as soon as one was chosen.
  const present = releaseModules.filter((module) =>
    versions.some(({ items }) => items.some((item) => item.module === module)),
  );
  // Copies each version with the notes of the chosen module and drops the versions left without
  // any. If one version has notes on billing and agenda and another on agenda alone, choosing
  // billing leaves the first with its billing notes. The copies matter, because the originals come
  // from the query's data.
  const shown = versions
    .map((version) => ({
      ...version,
      items: version.items.filter(({ module }) => !chosen || module === chosen),
    }))
    .filter(({ items }) => items.length);
  // Builds one filter button. A second press on the chosen module keeps it; the way back is the
  // button with null.
  const filter = (module: ReleaseModule | null, label: string) => (
    <Button
      key={label}
      size="compact-sm"
      radius="xl"
      variant={chosen === module ? 'light' : 'default'}
      aria-pressed={chosen === module}
      onClick={() => choose(module)}
    >
      {label}
    </Button>
  );
  // With a single module there is nothing to choose, so the buttons are left out. The constant
  // installerExtension is declared further down, which works because it is read during rendering,
  // after the module has been evaluated.
  return (
    <Stack>
      {present.length > 1 && (
        <Group gap="xs">
          {filter(null, t('releaseNotes.all', 'Tout'))}
          {present.map((module) =>
            filter(module, t(modules[module].label.key, modules[module].label.french)),
          )}
        </Group>
      )}
      {shown.map(({ version, date, items, downloads }, index) => (
        <Fragment key={version}>
          {index > 0 && <Divider />}
          <Group gap="sm">
            <Text fw={700}>{version}</Text>
            <Text c="dimmed">{dateInWords(new Date(date), { dateStyle: 'long' })}</Text>
            {showDownloads && downloads?.[installerExtension] && (
              <Anchor href={downloads[installerExtension]} target="_blank" rel="noreferrer">
                {t('releaseNotes.download', 'Télécharger ({{ext}})', { ext: `.${installerExtension}` })}
              </Anchor>
            )}
          </Group>
          <div className={classes.items}>
            {items.map(({ module, text: note }) => (
              <Fragment key={note.fr}>
                <Badge variant="light" color={modules[module].color} fullWidth>
                  {t(modules[module].label.key, modules[module].label.french)}
                </Badge>
                <Text>{note[i18n.language as Language]}</Text>
              </Fragment>
            ))}
          </div>
        </Fragment>
      ))}
    </Stack>
  );
}

/** Of this computer's system. */
const installerExtension = /Win/.test(navigator.platform)
  ? 'exe'
  : /Mac/.test(navigator.platform)
    ? 'dmg'
    : 'zip';
