/*
 * Chooses what the import page offers by whether the installation holds data. One without data
 * gets the server, the lists and what was imported of them; one with data gets the import steps.
 * The way back to the start is shown only without a doctor.
 */
import { Anchor } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useInstallation } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { ImportSteps } from './import-steps.tsx';
import { ImportedLists } from './lists/imported-lists.tsx';
import { ListsSection } from './lists/lists-section.tsx';
import { OnServer } from './on-server.tsx';

/** Moves a practice or one doctor in from another program: load, choose, check, run, and the runs so far. */
export function ImportPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  // Also the key of the steps: another doctor mounts them afresh, without choices left from the
  // previous one.
  const { doctor } = installation;
  return (
    <SettingsPage
      actions={
        !doctor && (
          <Anchor component={Link} to="/">
            {t('isClientPage.back', 'Retour')}
          </Anchor>
        )
      }
    >
      {!holdsData(installation) ? (
        <>
          <OnServer />
          <ListsSection />
          <ImportedLists />
        </>
      ) : (
        <ImportSteps key={doctor} />
      )}
    </SettingsPage>
  );
}
