/*
 * Gives each doctor who isn't archived a section with the controls of his eConnector.
 * `WindowDoctor` is set to that doctor's code around each section's content, and the queries and
 * the setup dialog sit inside it, in `DoctorRuntime`. The controls themselves are the `Runtime` of
 * the settings page.
 */
import { useState } from 'react';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { useInstallation } from '../../shell/context.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { Runtime } from './runtime-page.tsx';
import { EconnectorSaasDockerModal } from './setup-modal.tsx';

/** Each doctor has an eConnector of his own. Here the practice sees and starts them all. */
export function PracticeEconnectorPage() {
  const { doctors } = useInstallation();
  return (
    <SettingsPage>
      {doctors
        .filter(({ archived }) => !archived)
        .map(({ codePrestataire, name }) => (
          <Section key={codePrestataire} title={name}>
            <WindowDoctor value={codePrestataire}>
              <DoctorRuntime />
            </WindowDoctor>
          </Section>
        ))}
    </SettingsPage>
  );
}

/**
 * A component of its own, because hooks can't be called in the `map` callback and these must run
 * beneath `WindowDoctor`. Each doctor also gets his own `isSettingUp`, so one dialog opens at a
 * time for the doctor clicked.
 */
function DoctorRuntime() {
  const info = useAnswer('econnector-saas-image-version-get', {});
  const [isSettingUp, setSettingUp] = useState(false);
  const close = () => setSettingUp(false);
  return (
    <>
      <Answered by={info}>{(answer) => <Runtime info={answer} start={() => setSettingUp(true)} />}</Answered>
      {isSettingUp && <EconnectorSaasDockerModal onReady={close} onClose={close} />}
    </>
  );
}
