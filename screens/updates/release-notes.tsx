/*
 * Offers three ways into the release notes: a link for an offered update, a button for the
 * history, and the version number on the rail. They share one hook that fetches the notes and gets
 * a test for the wanted versions from its caller. Each component keeps its own open flag and
 * mounts the dialog while it is set, passing on the answer and the choose function.
 */
import { Anchor, Button } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReleaseNotesVersion } from '#shared/updates/release-notes.ts';
import { compareVersions } from '#shared/updates/versions.ts';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { SlotContent } from '../shell/extensions.tsx';
import classes from './release-notes.module.css';

/**
 * One object outside the components, so its identity stays the same between renders. The dialog's
 * code is imported when load is called.
 */
const modal = { load: async () => (await import('./release-notes-modal.tsx')).ReleaseNotesModal };

/** The notes of the versions that `isWanted` accepts. `isEmpty` is false while it isn't known, or can't be read. */
function useReleaseNotes(isWanted: (version: string) => boolean) {
  const answer = useAnswer('get-release-notes', {});
  // filter returns a new array, so the sort that follows doesn't reorder the query's cached data.
  // Swapping a and b puts the newest version first.
  const choose = (notes: ReleaseNotesVersion[]) =>
    notes.filter(({ version }) => isWanted(version)).sort((a, b) => compareVersions(b.version, a.version));
  // Without data this is undefined, which the callers treat as not empty: their link or button is
  // there while the notes load or when they failed to load. It becomes true once the notes are
  // known and none is wanted.
  return { answer, choose, isEmpty: answer.data && !choose(answer.data).length };
}

/** What an offered version brings. */
export function ReleaseNotesLink({ offeredVersion }: { offeredVersion: string }) {
  const { t } = useTranslation();
  const [isOpen, open] = useState(false);
  const { version: installed } = useInstallation();
  // Newer than the installed version, up to and including the offered one. With versions A, B and
  // C in rising order, A installed and C offered, the dialog lists C, then B.
  const { isEmpty, ...notes } = useReleaseNotes(
    (version) => compareVersions(version, installed) > 0 && compareVersions(version, offeredVersion) <= 0,
  );
  if (isEmpty) return null;
  const props = { ...notes, title: t('releaseNotes.title', 'Nouveautés'), onClose: () => open(false) };
  return (
    <>
      <Anchor component="button" type="button" onClick={() => open(true)}>
        {t('releaseNotes.link', 'Voir les nouveautés')}
      </Anchor>
      {isOpen && <SlotContent slot={modal} props={props} />}
    </>
  );
}

/** What the installed version and those before it brought. */
export function VersionHistoryButton() {
  const { t } = useTranslation();
  const [isOpen, open] = useState(false);
  const { version: installed } = useInstallation();
  const { isEmpty, ...notes } = useReleaseNotes((version) => compareVersions(version, installed) <= 0);
  if (isEmpty) return null;
  const title = t('releaseNotes.history', 'Historique des versions');
  return (
    <>
      <Button variant="default" size="compact-sm" onClick={() => open(true)}>
        {title}
      </Button>
      {isOpen && <SlotContent slot={modal} props={{ ...notes, title, onClose: () => open(false) }} />}
    </>
  );
}

/** The installed version at the foot of the rail. */
export function NavbarVersion() {
  const { t } = useTranslation();
  const [isOpen, open] = useState(false);
  const { version } = useInstallation();
  // Accepts all versions, also those newer than the installed one. Unlike its siblings, this
  // component stays visible without notes, since it shows the version number; its button is merely
  // disabled.
  const { isEmpty, ...notes } = useReleaseNotes(() => true);
  const title = t('releaseNotes.history', 'Historique des versions');
  const props = { ...notes, title, showDownloads: true, onClose: () => open(false) };
  return (
    <>
      <button
        type="button"
        className={classes.version}
        title={title}
        disabled={isEmpty}
        onClick={() => open(true)}
      >
        {version}
      </button>
      {isOpen && <SlotContent slot={modal} props={props} />}
    </>
  );
}
