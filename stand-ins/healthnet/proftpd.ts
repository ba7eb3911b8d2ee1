/*
 * Runs a ProFTPD process on the loopback address and hands back the folder it offers, its
 * addresses and a way to stop it. One temporary directory holds the configuration, account file,
 * certificate, keys, log and offered folder, so closing can remove them together. FTP and FTPS
 * share the first port, and SFTP gets the second through a virtual host. The result comes only
 * once the SFTP port listens.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, chownSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { freePorts, isListening } from '../ports.ts';
import { newHostKey } from './sftp.ts';

const NOBODY = 65_534;

interface Options {
  /** Of the certificate that FTPS shows, as PEM. */
  key: string;
  cert: string;
  username: string;
  password: string;
}

/** A real file server that offers one folder over FTP, FTPS and SFTP. */
export async function startProftpd({ key, cert, username, password }: Options) {
  // Not the tests' own temporary folder: the server's unprivileged user must reach it.
  const top = mkdtempSync('/tmp/vuzo-ftp-');
  chmodSync(top, 0o755);
  const me = userInfo();
  // Started as root, the server works as this unprivileged id, so the offered folder is handed to
  // it below. Any other user can't change owners and simply keeps his own ids.
  const [uid, gid] = me.uid === 0 ? [NOBODY, NOBODY] : [me.uid, me.gid];
  const [user, group] = me.uid === 0 ? ['nobody', 'nogroup'] : [`#${uid}`, `#${gid}`];
  const folder = join(top, 'files');
  mkdirSync(folder);
  chownSync(folder, uid, gid);
  // Returns the path it wrote, so the configuration template can create a file and name it in one
  // expression.
  const file = (name: string, text: string) => {
    writeFileSync(join(top, name), text, { mode: 0o600 });
    return join(top, name);
  };
  const hash = spawnSync('openssl', ['passwd', '-6', password], { encoding: 'utf8' }).stdout.trim();
  // One line in passwd format. The home field is the offered folder, which `DefaultRoot ~` turns
  // into the root that a client sees.
  const users = file('users', `${username}:${hash}:${uid}:${gid}::${folder}:/bin/sh\n`);
  const [ftpPort = 0, sftpPort = 0] = await freePorts(2);
  const config = file(
    'proftpd.conf',
    `ModulePath /usr/lib/proftpd
LoadModule mod_tls.c
LoadModule mod_sftp.c
ServerType standalone
DefaultAddress 127.0.0.1
UseIPv6 off
UseReverseDNS off
Port ${ftpPort}
User ${user}
Group ${group}
PidFile ${top}/pid
ScoreboardFile ${top}/scoreboard
SystemLog ${top}/log
WtmpLog off
TransferLog none
AllowOverwrite on
<Global>
AuthOrder mod_auth_file.c
AuthUserFile ${users}
RequireValidShell off
DefaultRoot ~
</Global>
TLSEngine on
TLSRequired off
TLSRSACertificateFile ${file('cert.pem', cert)}
TLSRSACertificateKeyFile ${file('key.pem', key)}
<VirtualHost 127.0.0.1>
Port ${sftpPort}
SFTPEngine on
SFTPHostKey ${file('host-key', newHostKey())}
SFTPAuthMethods password
</VirtualHost>
`,
  );
  const server = spawn('/usr/sbin/proftpd', ['-n', '-q', '-c', config], { stdio: 'ignore' });
  await once(server, 'spawn');
  while (!(await isListening(sftpPort))) {
    // Without this check, a server that rejects its configuration would leave the loop waiting
    // forever. Its output is ignored, so the log is the place to find the reason.
    if (server.exitCode !== null) throw new Error(`ProFTPD ended: ${readFileSync(join(top, 'log'), 'utf8')}`);
    await sleep(30);
  }
  return {
    folder,
    addresses: {
      ftp: `ftp://127.0.0.1:${ftpPort}`,
      ftps: `ftps://127.0.0.1:${ftpPort}`,
      sftp: `sftp://127.0.0.1:${sftpPort}`,
    },
    async close() {
      // Listens before the kill, so that the exit can't be missed.
      const exit = once(server, 'exit');
      server.kill();
      await exit;
      rmSync(top, { recursive: true });
    },
  };
}
