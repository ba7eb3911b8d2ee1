/**
 * A practice server offers each doctor to the other computers as one line to be copied and pasted:
 * "90000001 TOKEN 192.168.1.20:54382 Dr Anna Weber".
 */
export interface DoctorLine {
  code: string;
  token: string;
  /**
   * Each is "host:port"; the list is empty when the server had no usable address.
   */
  addresses: string[];
  name: string;
}

export function buildServerDoctorLines(
  doctors: readonly { codePrestataire: string; name: string }[],
  ports: readonly { port: number; codePrestataire: string; serverToken: string }[],
  lanAddresses: readonly { ip: string; junk: boolean }[],
): string {
  // These hosts are shared by all the doctors; only the port differs from one to the next.
  const hosts = lanAddresses.filter(({ ip, junk }) => ip && !junk).map(({ ip }) => ip);
  return doctors
    .flatMap(({ codePrestataire, name }) => {
      const served = ports.find((port) => port.codePrestataire === codePrestataire);
      const token = served?.serverToken.trim();
      // Without a port entry or with a blank token there is nothing to connect to, so the doctor
      // gets no line.
      if (!served || !token) return [];
      return [codePrestataire, token, ...hosts.map((host) => `${host}:${served.port}`), name]
        .join(' ')
        .trim();
    })
    .join('\n');
}

export function readDoctorLine(line: string): DoctorLine | null {
  const [code = '', token, ...rest] = line.trim().split(/\s+/);
  if (!/^\d+$/.test(code) || !token) return null;
  const names = rest.findIndex((word) => !/^[\w.-]+:\d{1,5}$/.test(word));
  // With no name, -1 would make the slice drop the last address.
  const end = names === -1 ? rest.length : names;
  return { code, token, addresses: rest.slice(0, end), name: rest.slice(end).join(' ') };
}
