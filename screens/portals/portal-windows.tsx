/*
 * Ties the life of each portal window to its form, without drawing anything itself. Each open
 * patient is paired with each portal, and a PortalWindow is mounted as long as that form has an
 * instance. Closing works in both directions: when the form goes, the window is closed, and when
 * the user closes the window, the form goes.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { onBackEndEvent } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { useAnswer, useRequest } from '../data/operations.ts';
import { useOpenPatientsSlice } from '../patients/open/open-patients.ts';
import { usePatientForms } from '../record/forms/use-forms.ts';
import { type PortalKey, portals, usePortalSite } from './portals.ts';

/** Keeps each portal's window with the patient of its form, on whatever page the user is. */
export function PortalWindows() {
  const { t } = useTranslation();
  const tabs = useOpenPatientsSlice(({ state }) => state.tabs);
  useEffect(
    () =>
      onBackEndEvent('card-middleware-silent', () =>
        notifyError(
          t(
            'esanteAuth.eidClientUnreachable',
            'Le programme LuxTrust de cet ordinateur ne répond pas. Démarrez-le, puis recommencez.',
          ),
        ),
      ),
    [t],
  );
  // One component for each pair, because hooks can't run in a loop whose length changes with the
  // tabs.
  return tabs.flatMap(({ patientId }) =>
    (Object.keys(portals) as PortalKey[]).map((portal) => (
      <PortalOfPatient key={`${patientId} ${portal}`} {...{ patientId, portal }} />
    )),
  );
}

interface Props {
  patientId: number;
  portal: PortalKey;
}

function PortalOfPatient({ patientId, portal }: Props) {
  const forms = usePatientForms(patientId);
  const form = { displayKey: portal, label: portals[portal] };
  // As the key below, the instance gives a form that is closed and reopened a fresh PortalWindow,
  // with wasOpen back at false.
  const instance = useOpenPatientsSlice(() => forms.entryOf(form)?.instance);
  const close = () => instance && forms.close(form, instance);
  return instance && <PortalWindow key={instance} {...{ patientId, portal, close }} />;
}

function PortalWindow({ patientId, portal, close }: Props & { close(): void }) {
  const request = useRequest();
  const name = usePortalSite(portal, patientId);
  // Only a cleanup: the request goes out when the form or the patient's tab is gone, and nothing
  // remains to show its failure.
  useEffect(() => () => void request('close-page-site', { name }).catch(() => {}), [name]);

  // With no active patient at all, activeId is null and the window stays as it is.
  const isAnotherShown = useOpenPatientsSlice(
    ({ state }) => state.activeId !== null && state.activeId !== patientId,
  );
  const { isOpen = false } = useAnswer('get-page-site', { name }).data ?? {};
  // It may also open late, when the user has gone on to the next patient.
  useEffect(() => {
    if (isAnotherShown && isOpen) void request('minimise-page-site', { name });
  }, [isAnotherShown, isOpen, name]);

  // The user has closed the window itself.
  const wasOpen = useRef(false);
  // Reacts to the change from open to closed, not to being closed. At first isOpen is false since
  // the window has yet to open; without wasOpen the form would close as soon as it appeared.
  useEffect(() => {
    if (wasOpen.current && !isOpen) close();
    wasOpen.current = isOpen;
  }, [isOpen]);
  return null;
}
