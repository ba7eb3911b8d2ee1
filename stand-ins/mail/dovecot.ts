/*
 * Runs a Dovecot process on the loopback address, with one port for IMAPS and one for STARTTLS.
 * Configuration, certificate, log and mailboxes share a temporary folder that is removed on close.
 * Messages don't pass through the server: `deliver` puts them straight into the user's Maildir,
 * where Dovecot finds them. That works only if the files belong to the user id that the
 * configuration names.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { freePorts, isListening } from '../ports.ts';

export const MAIL_PASSWORD = 'mot-de-passe';
const NOBODY = 65_534;

interface Options {
  key: string;
  cert: string;
  /** Replaces the capabilities that the server announces, to play an older one. */
  capabilities?: string;
  /** Starts each mailbox with nothing but its inbox. */
  hasOnlyInbox?: boolean;
}

/** A real IMAP server in a temporary folder. Any user name with `MAIL_PASSWORD` has a mailbox. */
export async function startDovecot({ key, cert, capabilities, hasOnlyInbox }: Options) {
  // Not the tests' own temporary folder: the server's unprivileged user must reach it.
  const folder = mkdtempSync('/tmp/vuzo-imap-');
  chmodSync(folder, 0o755);
  const me = userInfo();
  const isRoot = me.uid === 0;
  // Root hands the work to an unprivileged account, and anybody else runs the server as himself.
  // The group of an ordinary user is assumed to bear his name.
  const [user, group] = isRoot ? ['nobody', 'nogroup'] : [me.username, me.username];
  const [uid, gid] = isRoot ? [NOBODY, NOBODY] : [me.uid, me.gid];
  // Goes down one level at a time so that every new folder gets the right owner; a single
  // recursive call would leave the levels between with the current user. `mkdirSync` returns a
  // path only if it created something, so existing folders keep their owner.
  const makeFolders = (...names: string[]) => {
    for (let depth = 1; depth <= names.length; depth++) {
      const path = join(folder, ...names.slice(0, depth));
      if (mkdirSync(path, { recursive: true })) chownSync(path, uid, gid);
    }
    return join(folder, ...names);
  };
  const [port = 0, startTlsPort = 0] = await freePorts(2);
  const names = hasOnlyInbox ? [] : ['Drafts', 'Sent', 'Archive', 'Junk', 'Trash'];
  // The name serves as the special use too: "Sent" is announced with the flag \Sent.
  const special = names.map((name) => `mailbox ${name} {\nauto = create\nspecial_use = \\${name}\n}`);
  writeFileSync(join(folder, 'key.pem'), key);
  writeFileSync(join(folder, 'cert.pem'), cert);
  writeFileSync(
    join(folder, 'dovecot.conf'),
    `base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
protocols = imap
listen = 127.0.0.1
default_internal_user = ${user}
default_internal_group = ${group}
default_login_user = ${user}
ssl_cert = <${folder}/cert.pem
ssl_key = <${folder}/key.pem
auth_failure_delay = 0
mail_location = maildir:${makeFolders('mail')}/%u
mail_fsync = never
${capabilities ? `imap_capability = ${capabilities}` : ''}
passdb {\ndriver = static\nargs = password=${MAIL_PASSWORD}\n}
userdb {\ndriver = static\nargs = uid=${uid} gid=${gid} home=${folder}/mail/%u\n}
namespace inbox {\ninbox = yes\n${special.join('\n')}\n}
service anvil {\nchroot =\nunix_listener anvil-auth-penalty {\nmode = 0\n}\n}
service imap-login {
chroot =
inet_listener imap {\nport = ${startTlsPort}\n}
inet_listener imaps {\nport = ${port}\n}
}
`,
  );
  // The child gets this PATH and nothing else of the environment. /usr/sbin is added because an
  // ordinary user's PATH often lacks it.
  const env = { PATH: `${process.env.PATH}:/usr/sbin` };
  const server = spawn('dovecot', ['-F', '-c', join(folder, 'dovecot.conf')], { env, stdio: 'ignore' });
  await once(server, 'spawn');
  const log = () => readFileSync(join(folder, 'log'), 'utf8');
  // Probing the IMAPS port is enough, as one login service owns both listeners. The exit check
  // keeps a failed start from looping forever.
  while (!(await isListening(port))) {
    if (server.exitCode !== null) throw new Error(`Dovecot ended with code ${server.exitCode}`);
    await sleep(30);
  }

  let delivered = 0;
  return {
    port,
    startTlsPort,
    log,
    /** Puts a message into the user's inbox, unread. */
    deliver(name: string, raw: string | Buffer): void {
      for (const part of ['cur', 'tmp']) makeFolders('mail', name, part);
      const file = `${1_700_000_000 + ++delivered}.M0P0.stand-in`;
      const path = join(folder, 'mail', name, 'tmp', file);
      writeFileSync(path, raw);
      chownSync(path, uid, gid);
      // Maildir's own order: write in tmp, then rename into new. The rename is atomic within a
      // file system, so the server never sees half a message, and mail in new counts as not yet
      // seen.
      renameSync(path, join(makeFolders('mail', name, 'new'), file));
    },
    async close(): Promise<void> {
      server.kill();
      await once(server, 'exit');
      // Removal is retried, as a folder can still change for a moment after the main process has
      // ended.
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
