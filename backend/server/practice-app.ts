import type { RequestListener, ServerResponse } from 'node:http';
import compress from '@fastify/compress';
import cors from '@fastify/cors';
import { type FastifyReply, type FastifyRequest, fastify } from 'fastify';
import { failure } from '#desktop/bridge.ts';
import { FileAnswer, keyOf, sendFile, transferOf } from '#desktop/file-answer.ts';
import { RawJson } from '#desktop/raw-json.ts';
import { reportError } from '../core/calls/reports.ts';
import { type Caller, type Operation, type Operations, operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { inputOfQuery } from '../network/routes.ts';
import {
  callerOf,
  cameTo,
  doctorOf,
  type EntryPort,
  isAuthError,
  refuseRequest,
  requireToken,
} from './authentication.ts';
import { BODY_LIMIT, readBodies } from './bodies.ts';
import { acceptMultipart, readMultipart } from './multipart.ts';

/** Checks the caller's right and the input, then runs the operation, exactly as for a window's call. */
export type RunOperation = (operation: Operation, input: unknown, caller: Caller) => Promise<unknown>;

declare module 'fastify' {
  interface FastifyContextConfig {
    operation?: Operation;
  }
}

/** Serves the operations over HTTP. The port at which a request arrives determines its doctor. */
export async function createPracticeApp(
  operations: Operations,
  run: RunOperation,
): Promise<(port: EntryPort) => RequestListener> {
  const app = fastify({
    bodyLimit: BODY_LIMIT,
    exposeHeadRoutes: false,
    routerOptions: {
      caseSensitive: false,
      ignoreTrailingSlash: true,
      ignoreDuplicateSlashes: true,
      maxParamLength: 1000,
    },
  });
  // On a local network, compressing a short answer takes longer than sending it.
  await app.register(compress, {
    encodings: ['gzip', 'deflate'],
    threshold: 2 ** 15,
    zlibOptions: { level: 1 },
  });
  await app.register(cors, {
    methods: ['GET', 'POST', 'PUT', 'PATCH', 'DELETE'],
    exposedHeaders: 'x-auth-error',
  });
  readBodies(app);
  await acceptMultipart(app);
  app.addHook('onRequest', requireToken);
  // Password and right are checked before a body is read, so that a stranger's costs nothing.
  app.addHook('onRequest', async (request) => {
    if (request.method === 'GET') return;
    const { route, needs, executors } = request.routeOptions.config?.operation ?? nothing;
    await run(operation(route, { needs, executors, run() {} }), {}, callerOf(request));
  });
  app.setErrorHandler(refuseOrFail);

  const answer = (operation: Operation) => async (request: FastifyRequest, reply: FastifyReply) => {
    const { query, body, params } = request as Record<'query' | 'body' | 'params', Record<string, unknown>>;
    const form = request.isMultipart() ? await readMultipart(request, operation) : null;
    if (form && !form.transfer.upload && !operation.upload?.isOptional)
      return reply.code(400).send({ error: 'No file uploaded' });
    const answer = await run(
      operation,
      withSnakeCase(operation, { ...inputOfQuery(query), ...body, ...form?.fields, ...params }),
      {
        ...callerOf(request),
        key: keyOf(request.raw),
        transfer: form?.transfer ?? transferOf(request.raw),
        signal: goneSignal(reply.raw),
      },
    ).finally(() => form?.transfer.upload?.destroy());
    if (answer instanceof FileAnswer) {
      for (const [name, value] of Object.entries(reply.getHeaders())) reply.raw.setHeader(name, value ?? '');
      return sendFile(answer, request.raw, reply.hijack().raw);
    }
    if (operation.status === 204) return reply.code(204).send();
    return reply
      .code(operation.status ?? 200)
      .type('application/json; charset=utf-8')
      .send(answer instanceof RawJson ? answer.json : (JSON.stringify(answer) ?? ''));
  };
  for (const operation of Object.values(operations)) {
    const [method = '', path] = operation.route.split(' ');
    if (path) app.route({ method, url: `/api/${path}`, config: { operation }, handler: answer(operation) });
  }
  app.setNotFoundHandler(answer(nothing));
  await app.ready();

  return (port) => (request, response) => {
    cameTo(request, port);
    app.routing(request, response);
  };
}

/** Other programs also write `sender_role` as `senderRole`. */
function withSnakeCase({ input }: Operation, given: Record<string, unknown>): Record<string, unknown> {
  for (const name of Object.keys(input.shape)) {
    if (!name.includes('_') || name in given) continue;
    given[name] = given[name.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase())];
  }
  return given;
}

/** Fires when the workstation closes the connection before it has its answer. */
function goneSignal(response: ServerResponse): AbortSignal {
  const gone = new AbortController();
  response.once('close', () => !response.writableFinished && gone.abort());
  return gone.signal;
}

/** Unknown routes are authenticated too, so that an outsider can't list the routes. */
const nothing = operation('GET *', { needs: 'user', run: () => refuse('not_found') });

function refuseOrFail(
  error: Error & { statusCode?: number },
  request: FastifyRequest,
  reply: FastifyReply,
): FastifyReply | Promise<FastifyReply> {
  if (error instanceof Refusal) return refuseCall(error, request, reply);
  // The request itself was wrong: not JSON, too large, of an unknown type.
  if (error.statusCode && error.statusCode < 500) {
    const code = error.statusCode === 413 ? 'too_large' : 'invalid_input';
    // Closing now would reset the connection while the client is still sending, and it would never read the error.
    reply.removeHeader('connection');
    return reply.code(error.statusCode).send(failure(new Refusal(code)));
  }
  console.error(`[server] ${request.method} ${request.routeOptions.url} failed:`, error);
  reportError(error, 'server', doctorOf(request));
  return reply.code(500).send({ message: 'Internal Server Error' });
}

function refuseCall(
  refusal: Refusal,
  request: FastifyRequest,
  reply: FastifyReply,
): FastifyReply | Promise<FastifyReply> {
  const { code, detail } = refusal;
  if (detail.retryAfter) reply.header('Retry-After', detail.retryAfter);
  const operation = request.routeOptions.config.operation;
  const { refusals } = operation ?? {};
  const ownForm = typeof refusals === 'function' ? refusals(refusal) : refusals?.[code];
  if (ownForm) return reply.code(ownForm[0]).send(ownForm[1]);
  if (isAuthError(code)) return refuseRequest(request, reply, code, detail);
  if (code === 'too_many_attempts') return reply.code(429).send({ authError: code });
  // Unauthenticated callers get no details, such as the path of a database that can't be opened.
  const told = operation?.needs === 'nothing' ? new Refusal(code) : refusal;
  return reply.code(code === 'not_found' ? 404 : 422).send(failure(told));
}
