import { Anchor, Button } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReleaseNotesVersion } from '#shared/updates/release-notes.ts';
import { compareVersions } from '#shared/updates/versions.ts';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { SlotContent } from '../shell/extensions.tsx';
import classes from './release-notes.module.css';

const modal = { load: async () => (await import('./release-notes-modal.tsx')).ReleaseNotesModal };

/** The release notes, newest first, with the running version. Null until both are known. */
function useReleaseNotes(): { notes: ReleaseNotesVersion[]; installedVersion: string } | null {
  const { version: installedVersion } = useInstallation();
  const { data } = useAnswer('get-release-notes', {});
  return data
    ? { notes: data.toSorted((a, b) => compareVersions(b.version, a.version)), installedVersion }
    : null;
}

/** What an offered version brings. */
export function ReleaseNotesLink({ offeredVersion }: { offeredVersion: string }) {
  const { t } = useTranslation();
  const [isOpen, open] = useState(false);
  const { notes = [], installedVersion = '' } = useReleaseNotes() ?? {};
  const versions = notes.filter(
    ({ version }) =>
      compareVersions(version, installedVersion) > 0 && compareVersions(version, offeredVersion) <= 0,
  );
  if (!versions.length) return null;
  const props = { title: t('releaseNotes.title', 'Nouveautés'), versions, onClose: () => open(false) };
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
  const { notes = [], installedVersion = '' } = useReleaseNotes() ?? {};
  const versions = notes.filter(({ version }) => compareVersions(version, installedVersion) <= 0);
  if (!versions.length) return null;
  const title = t('releaseNotes.history', 'Historique des versions');
  return (
    <>
      <Button variant="default" size="compact-sm" onClick={() => open(true)}>
        {title}
      </Button>
      {isOpen && <SlotContent slot={modal} props={{ title, versions, onClose: () => open(false) }} />}
    </>
  );
}

/** The installed version at the foot of the rail. */
export function NavbarVersion() {
  const { t } = useTranslation();
  const [isOpen, open] = useState(false);
  const known = useReleaseNotes();
  if (!known) return null;
  const { notes: versions, installedVersion } = known;
  const title = t('releaseNotes.history', 'Historique des versions');
  const props = { title, versions, showDownloads: true, onClose: () => open(false) };
  return (
    <>
      <button
        type="button"
        className={classes.version}
        title={title}
        disabled={!versions.length}
        onClick={() => open(true)}
      >
        {installedVersion}
      </button>
      {isOpen && <SlotContent slot={modal} props={props} />}
    </>
  );
}
