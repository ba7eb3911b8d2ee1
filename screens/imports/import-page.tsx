import { Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { SettingsPage } from '../ui/layouts.tsx';
import { Answered, Empty } from '../ui/states.tsx';
import { Choices } from './choices.tsx';
import { LoadSection } from './load-section.tsx';
import { LoadedSection } from './loaded-section.tsx';
import { ReviewSections } from './review-sections.tsx';

/** Moves a practice or one doctor in from another program: load, choose, check, run, and the runs so far. */
export function ImportPage() {
  const { t } = useTranslation();
  const { isClient, doctor } = useInstallation();
  return (
    <SettingsPage>
      {isClient ? (
        <Empty>
          {t(
            'imports.onServer',
            'L’import se fait sur le serveur du cabinet : l’ordinateur qui garde les données.',
          )}
        </Empty>
      ) : (
        <Steps key={doctor} />
      )}
    </SettingsPage>
  );
}

function Steps() {
  const { t } = useTranslation();
  const loaded = useAnswer('get-import', {});
  const [isChanging, setChanging] = useState(false);
  return (
    <Answered by={loaded} empty={<LoadSection />}>
      {(found) => (
        <>
          <LoadedSection loaded={found} />
          {found.review && !isChanging ? (
            <ReviewSections loaded={found} review={found.review} onChange={() => setChanging(true)} />
          ) : (
            <Choices loaded={found} onReviewed={() => setChanging(false)} />
          )}
          <Text c="dimmed" size="sm">
            {t(
              'imports.unconfirmed',
              'La structure de ces exports n’a pas encore été confirmée par un export réel : comparez quelques dossiers après l’import.',
            )}
          </Text>
        </>
      )}
    </Answered>
  );
}
