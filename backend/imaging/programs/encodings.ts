const upperHalfOf1252 = new TextDecoder('windows-1252').decode(
  Uint8Array.from({ length: 128 }, (_, at) => 128 + at),
);
const upperHalfOf850 =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0';

/** Encodes a text for an old Windows program. A letter that it doesn't know loses its accent. */
const encodeIn =
  (upperHalf: string) =>
  (text: string): Buffer => {
    const byteOf = (sign: string): number | undefined => {
      if (sign.charCodeAt(0) < 128) return sign.charCodeAt(0);
      const at = upperHalf.indexOf(sign);
      return at < 0 ? undefined : 128 + at;
    };
    return Buffer.from(
      [...text.normalize('NFC')].map((sign) => byteOf(sign) ?? byteOf(sign.normalize('NFD')[0]!) ?? 0x3f),
    );
  };

export const encodeWindows1252 = encodeIn(upperHalfOf1252);
export const encodeCodePage850 = encodeIn(upperHalfOf850);
