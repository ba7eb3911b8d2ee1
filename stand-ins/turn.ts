/*
 * Starts the turnserver program on a free local port and returns once it listens, with the
 * addresses and account that a peer connection needs. The caller has to call close, which ends the
 * process.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { freePorts, isListening } from './ports.ts';

/** A real TURN server on this computer, for connections that find no direct way. */
export async function startTurnServer() {
  const [port = 0] = await freePorts(1);
  const [username, credential] = ['peer', 'mot-de-passe'];
  const options = [
    ...[
      '--no-cli',
      '--no-tls',
      '--no-dtls',
      '--no-stdout-log',
      '--log-file=/dev/null',
      '--pidfile=/dev/null',
    ],
    ...['--listening-ip=127.0.0.1', '--relay-ip=127.0.0.1', '--allow-loopback-peers'],
    ...[`--listening-port=${port}`, '--lt-cred-mech', '--realm=vuzo', `--user=${username}:${credential}`],
  ];
  // With -n it reads no configuration file, so the options above are what counts.
  const server = spawn('turnserver', ['-n', ...options], { stdio: 'ignore' });
  // Rejects if the program can't be started, for example because it isn't installed.
  await once(server, 'spawn');
  while (!(await isListening(port))) {
    // Without this, a server that ended early would be waited for endlessly.
    if (server.exitCode !== null) throw new Error(`the TURN server ended with code ${server.exitCode}`);
    await sleep(30);
  }
  const urls = ['udp', 'tcp'].map((transport) => `turn:127.0.0.1:${port}?transport=${transport}`);
  return {
    iceServers: [{ urls, username, credential }],
    async close(): Promise<void> {
      server.kill('SIGKILL');
      await once(server, 'exit');
    },
  };
}
