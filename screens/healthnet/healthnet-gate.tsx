/*
 * Loads the open doctor's record and renders the children once it shows a HealthNet doctor;
 * another doctor gets a settings page with a short notice instead. The children aren't rendered
 * while the answer is pending, so they may count on such a doctor.
 */
import type { PropsWithChildren } from 'react';
import { useTranslation } from 'react-i18next';
import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import { useAnswer } from '../data/operations.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';

/** Holds the pages back from the other doctors. */
export function HealthNetGate({ children }: PropsWithChildren) {
  const { t } = useTranslation();
  return (
    <Answered by={useAnswer('get-doctor', {})}>
      {(doctor) =>
        isHealthNetDoctor(doctor) ? (
          children
        ) : (
          <SettingsPage>
            <Empty>{t('healthNet.otherDoctor', 'Ce praticien ne facture pas par HealthNet à la CNS.')}</Empty>
          </SettingsPage>
        )
      }
    </Answered>
  );
}
