/*
 * Carries one CNS document over HTTP to an eConnector and hands back its JSON answer. The local
 * program is called directly, while the deployed runtime first needs a valid access token and a
 * known port. Both ways then share one path: store the reservation, log the request, post it, log
 * the answer, and return the parsed text or throw an `ExchangeError`.
 */
import { cnsAnswerErrorTexts } from '#shared/cns/anomalies.ts';
import { parseJson } from '#shared/json.ts';
import { withDeclaration } from '#shared/xml/write.ts';
import type { DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import type { ServiceRequest, ServiceResponse } from '../../network/services.ts';
import { exchanges, ifExchangeLost, type Transport } from '../exchange/exchange.ts';
import { writeExchangeLog } from '../exchange/exchange-log.ts';
import { ExchangeError, networkFailure } from '../exchange/failure.ts';
import { callLocalProgram, callRuntime, resolveSaasContainerPort, watchRuntimes } from './deployment.ts';
import { getValidSaasAccessToken, refreshSaasTokens } from './sign-in.ts';

/** The way to the CNS through the eConnector: the program on this computer, or with `saas` the doctor's own runtime. */
export function econnectorTransport(here: DoctorData, saas: boolean): Transport {
  return {
    async send(name, document, reservation) {
      const { paths, timeoutMs } = exchanges[name];
      const ifLost = ifExchangeLost(exchanges[name], reservation);
      const path = paths[saas ? 'saas' : 'econnector'].replace(':code', here.doctor);
      // The deposit to the deployed runtime goes out as the document's own text, while the other
      // exchanges get an XML declaration.
      const body = saas && name === 'deposit' ? String(document) : withDeclaration(document);
      const post = saas ? await deployed(here) : callLocalProgram;
      const tag = `econnector-${here.doctor}-${name}`;
      // If storing throws, because the thing is already reserved, nothing is posted. Everything
      // that can refuse earlier must stay above this line.
      reservation?.store();
      writeExchangeLog(tag, body);

      const headers = { 'X-CNS': 'CNS', 'Content-Type': 'application/xml' };
      const response = await post({ path, headers, body, timeoutMs, ifLost }).catch((error) => {
        writeExchangeLog(`${tag}-error`, String(error));
        throw networkFailure(error, 'cns');
      });
      const text = String(response.body);
      writeExchangeLog(
        `${tag}-${response.ok ? 'response' : 'error'}`,
        `Response Headers: ${JSON.stringify(response.headers, null, 2)}\n\nResponse Body: ${text}`,
      );
      if (response.ok) return parseJson(text);
      const [message = ''] = cnsAnswerErrorTexts(parseJson(text));
      // The whole body goes along because `classifyCnsFailure` looks in it for the error code that
      // decides whether the CNS may have acted.
      throw new ExchangeError(message, { stage: 'cns', httpStatus: response.status, body: text });
    },
  };
}

type Post = (request: ServiceRequest) => Promise<ServiceResponse>;

/** Refuses before anything is reserved if the doctor is signed out or the runtime isn't running. */
async function deployed(here: DoctorData): Promise<Post> {
  const token = (await getValidSaasAccessToken(here)) ?? refuse('econnector_signed_out');
  const port = await resolveSaasContainerPort(here);
  return async (request) => {
    const post = (bearer: string) =>
      callRuntime(port, {
        ...request,
        headers: { ...request.headers, Accept: '*/*', Authorization: `Bearer ${bearer}` },
      }).catch((error) => {
        void watchRuntimes();
        throw error;
      });
    const response = await post(token);
    // A 401 leads to one more post, with a new token and the same body; the reservation isn't
    // stored again. If refreshing fails, the first 401 is returned and, without an error code in
    // its body, counts as refused, not as an open outcome.
    const fresh = response.status === 401 && (await refreshSaasTokens(here, token).catch(() => null));
    return fresh ? post(fresh) : response;
  };
}
