/*
 * Fills the panel beside the record while a portal runs in a window of its own. The name from
 * usePortalSite ties the two together: opening, zooming and closing all address the window by it.
 */
import { Select } from '@mantine/core';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { esanteZoomOf } from '#shared/records/layout/action-display.ts';
import { useRequest } from '../data/operations.ts';
import { EsanteCodeMailboxIssue } from '../doctors/code-mailbox-issue.tsx';
import type { RecordFormProps } from '../record/forms/record-form.ts';
import { useActionDisplay } from '../record/layout/record-layout.ts';
import { PageSite } from '../ui/pages/page-site.tsx';
import { type PortalKey, portals, usePortalSite } from './portals.ts';

const zooms = [50, 67, 75, 80, 90, 100, 110, 125, 150];

export const DspPortalView = ({ patientId }: RecordFormProps) => (
  <EsantePortalView portal="dsp" patientId={patientId} />
);
export const CvePortalView = ({ patientId }: RecordFormProps) => (
  <EsantePortalView portal="cve" patientId={patientId} />
);

/** What stands beside the record while a portal is open in its own window. */
function EsantePortalView({ portal, patientId }: { portal: PortalKey; patientId: number }) {
  const { t } = useTranslation();
  const request = useRequest();
  const site = usePortalSite(portal, patientId);
  const [config, save] = useActionDisplay();
  const zoom = esanteZoomOf(config);
  // Adds a saved zoom that isn't in the list, or the Select could not show it: 85 lands between 80
  // and 90, while 100 is dropped as a duplicate by the Set. Sorting needs the comparison, as the
  // default order is by text and puts 100 before 50.
  const choices = [...new Set([...zooms, zoom])].sort((a, b) => a - b);
  // Lets `open` notice, after its wait, that the panel has been left meanwhile; no window is then
  // opened for it. The effect sets it to true because React's strict mode runs cleanup and effect
  // once more at mount.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  const open = async () => {
    // It came with the patient, and must not cover his record.
    if ((await request('get-page-site', { name: site })).isOpen || !isShown.current) return;
    await request('open-esante-portal', { name: site, portal, patientId, zoom });
  };
  // Saves the zoom for later openings and also sends it to the window, since `open` passes a zoom
  // only once.
  const changeZoom = (chosen: number) => {
    save({ ...config, esanteZoom: chosen });
    void request('zoom-page-site', { name: site, percent: chosen });
  };
  const { key, french } = portals[portal];
  return (
    <PageSite isKept name={site} title={t(key, french)} open={open}>
      <EsanteCodeMailboxIssue site={site} onCheck={() => void request('close-page-site', { name: site })} />
      <Select
        label={t('esantePortal.zoom', 'Zoom')}
        title={t('esantePortal.zoom', 'Zoom')}
        allowDeselect={false}
        w="7rem"
        data-testid={`${portal}-zoom`}
        data={choices.map((each) => ({ value: String(each), label: `${each}\u00a0%` }))}
        value={String(zoom)}
        onChange={(chosen) => changeZoom(Number(chosen))}
      />
    </PageSite>
  );
}
