/**
 * Paradox mixes up the bytes of a table with a password, and stores what is needed to undo that in the table's header. So
 * whoever has the file can read it.
 */
export class ParadoxCipher {
  readonly #first: number;
  readonly #second: number;

  constructor(key: number) {
    this.#first = key & 0xff;
    this.#second = (key >> 8) & 0xff;
  }

  /** Restores the records' block of this number. */
  readBlock(bytes: Buffer, number: number): Buffer {
    return this.#restore(bytes, number, (part) => part);
  }

  /** Restores a piece of the memo file that begins at a multiple of `PART_BYTES`. */
  readMemos(bytes: Buffer): Buffer {
    return this.#restore(bytes, this.#second + 1, () => this.#first + 1);
  }

  #restore(bytes: Buffer, shift: number, thirdOf: (part: number) => number): Buffer {
    const restored = Buffer.alloc(bytes.length);
    for (let start = 0; start + PART_BYTES <= bytes.length; start += PART_BYTES) {
      const third = thirdOf(start / PART_BYTES);
      for (let at = 0; at < PART_BYTES; at++) {
        const from = (places[at]! - shift) & 0xff;
        restored[start + at] =
          bytes[start + from]! ^
          masks[(at + this.#first) & 0xff]! ^
          otherMasks[(from + this.#second) & 0xff]! ^
          places[(from + third) & 0xff]!;
      }
    }
    return restored;
  }
}

/** So many bytes are mixed up with each other. */
export const PART_BYTES = 256;

const places = Buffer.from(
  '+QgDD61SENg5h/Dp17ySmhhT1Zzb1N2YXXC2Rha/LJCUsxyXHnRaqS60TEmRQ2UlrI8taAXh8QSLezM2MqEOctInH/MT7BSOHYEZ' +
    'sO4NKLKluqavyyEq/kRAYhq40M3GEQA9053g94kVarVmJqjJBtqe3O9shkhU8gKCgPskuX/PByljZ704NcGN9fSuXFY3IoiZRat4' +
    'cYoSPrtelsrEIHp+1jo8dt8BwlVK5E3ZG6fqRwoLoliqUdFB4lkxyOhtziMJ5m/AL2Cf505ulaCTo974sYxrdwz/K0vHzHzDQvpQ' +
    'pO38fXO+4/00Wxe3MIRX9oN1eZvrxYVhT2k75WRfPw==',
  'base64',
);
const masks = Buffer.from(
  '08RtvFmfqjptQo0L9F+0TE2WTFGLdPnVPuOyzpUt5XcVdmRwzboi8P0WwVnft+5E0I8M4VZ1yBs2WQ1Oxy4dWRC1ajCX2CRAfA0s' +
    '5g/GhkBs5JWvW+ALX7ZTxULNiGDw0YymJ3PNdFyeehpa249NTQnHAwGMOuVSAANYGLWzigHZRHy6nltA+9GilgIzlEP1mNXW3/41' +
    'Wq+AXRKqi0wkYfyjGYb3bnVbxb1gBey3OC9YbnQcke3rpBliK4majnnVM1AYse/LoqevjIgjO7dMZ6b70FkDuB8AFbMnv6pKbThq' +
    'Bfx9LtNn8PoC1NPInMw7WZhyD/xMKmOYcg4xqkBomw==',
  'base64',
);
const otherMasks = Buffer.from(
  'AMYYY1ZVDuBgo9PStyxfYmcB+SUnCX2KcSs6z0MpRSP+NPGgHE4NIC/jN7l/U0mnjN1dW4jmWu7nacKaxQP4njjYv0w58nrQF0rL' +
    'uEvNq5iB1mRwFsjvjtTaR4vsefqfppk74pxPCuVSmwi1Fd6qpXj3XoREk8S09JLBWL2FwB4aKBuQj5YUaPAG9lmy6CZQfk1vr0Gt' +
    '/UJ2826VcgUQqaxc1a6AMTPODEbX9VFl7TIqsy5ASAt7jT0fMPts5Id8pOnJvP+XPrvcD/w1uj+h4TzZIQJ0c8NtZswRdRN3sccE' +
    'VNuGyp2iqN9q0ZQkgy0Sa1cZIurrkQewYb4dgok2tg==',
  'base64',
);
