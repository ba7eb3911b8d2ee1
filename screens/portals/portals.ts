import { text } from '../data/text.ts';
import { useInstallation } from '../shell/context.ts';

/** The eHealth agency's applications that open for a patient, by the key of their form beside the record. */
export const portals = {
  dsp: text('headerPatientMenu.dsp', 'DSP'),
  cve: text('headerPatientMenu.cve', 'CVE'),
};
export type PortalKey = keyof typeof portals;

/** Names the website of a patient's portal among those of this window. */
export const usePortalSite = (portal: PortalKey, patientId: number): string =>
  `${portal}-${useInstallation().doctor}-${patientId}`;
