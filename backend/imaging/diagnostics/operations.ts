import { shortText } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { reportComProbe } from './com-probe.ts';
import { reportXrayDiagnostics } from './report.ts';

const needs = 'settings.access';

/** They concern the computer to which the sensor is plugged, also a client. */
export const diagnosticsOperations = {
  'get-xray-diagnostics': operation('desktop', { needs, run: () => told(reportXrayDiagnostics()) }),

  'probe-sensor-com': operation('desktop', {
    needs,
    input: { progId: shortText.optional() },
    run: ({ progId }) => told(reportComProbe(progId)),
  }),
};

/** Whoever reads a failed diagnosis needs all of the failure. */
const told = (report: Promise<string>) =>
  report.then(
    (text) => ({ ok: true as const, text, error: null }),
    (error) => ({
      ok: false as const,
      text: null,
      error: error instanceof Error ? `${error.name}: ${error.message}\n${error.stack ?? ''}` : String(error),
    }),
  );
