/*
 * Asks whether the exchange is available and then shows either the export or the import. The
 * answer steers both the control in the header and the content: without available there is no
 * control, only the reason in words. The direction is plain local state and starts with export.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { ExportForm } from './export-form.tsx';
import { ImportSteps } from './import-steps.tsx';

/**
 * Maps the reason codes of get-exchange-status to the codes that refusalText takes.
 */
const reasons = { client: 'clientMode', 'no-access': 'permission_denied', 'no-doctor': 'no_doctor' };

/** Gives a doctor's records to a colleague or to a second place, in one encrypted file, and takes such a file in. */
export function DataExchangePage() {
  const { t } = useTranslation();
  const status = useAnswer('get-exchange-status', {});
  const [direction, setDirection] = useState('export');
  return (
    <SettingsPage
      actions={
        status.data?.available && (
          <SegmentedControl
            aria-label={t('dataExchange.direction', 'Sens de l’échange')}
            value={direction}
            onChange={setDirection}
            data={[
              { value: 'export', label: t('dataExchange.export', 'Exporter') },
              { value: 'import', label: t('dataExchange.import', 'Importer') },
            ]}
          />
        )
      }
    >
      <Answered by={status}>
        {({ available, reason, lastExportAt }) => {
          if (!available) return <Empty>{refusalText(reasons[reason ?? 'no-doctor'])}</Empty>;
          // Only one side is mounted, so changing to export drops an open import preview, and the
          // cleanup in ImportSteps closes its session.
          return direction === 'export' ? <ExportForm lastExportAt={lastExportAt} /> : <ImportSteps />;
        }}
      </Answered>
    </SettingsPage>
  );
}
