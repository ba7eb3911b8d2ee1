import { isDemoDoctor } from '../core/data/demo-practice.ts';
import { getIsClient, getIsServer, heldDoctors } from '../core/data/installation.ts';
import { type Call, operation } from '../core/operation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { getReceiverSettings } from '../imaging/imaging.ts';
import { servedPortRanges } from '../network/ports.ts';
import { isServiceOffered } from './client/state.ts';
import { askCompanion } from './status/companion.ts';

/** The ports at which others reach the practice's server, as Windows' firewall writes them: "1000-1099,2000". */
export function openPorts(): string {
  const { enabled, port } = getReceiverSettings();
  return [...servedPortRanges, ...(enabled ? [port] : [])].join(',');
}

export const portOperations = {
  'get-open-ports': operation('computer', { needs: 'nothing', run: openPorts }),
};

/** The ports of the server, which may be another process. Null if it doesn't answer. */
export const portsOfServer = ({ ask }: Pick<Call, 'ask'>): Promise<string | null> =>
  ask(portOperations['get-open-ports'], {}).catch(() => null);

/** Whether Windows may keep other workstations from this server. False also where nobody can know. */
export async function isFirewallClosed(call: Pick<Call, 'ask'>): Promise<boolean> {
  const serves = getIsServer() && !getIsClient() && heldDoctors().some((doctor) => !isDemoDoctor(doctor));
  if (!isServiceOffered() || !(serves || isServiceClient())) return false;
  const ports = await portsOfServer(call);
  if (!ports) return false;
  const { answer } = await askCompanion(['firewall-status', '--ports', ports], 30_000);
  return answer !== null && (answer.allowed !== true || answer.blocked === true);
}
