/*
 * Opens two peer connections in one browser page and sends a word from one to the other, once for
 * each address of the TURN server. The two hand each other candidates and descriptions directly,
 * so no signalling server is needed.
 */
import puppeteer from 'puppeteer-core';
import { expect, test } from 'vitest';
import { findBrowser, sandboxArguments } from '#desktop/browser.ts';
import { startTurnServer } from './turn.ts';

test('two pages talk through the TURN server alone, over UDP and over TCP', async () => {
  const server = await startTurnServer();
  const browser = await puppeteer.launch({ executablePath: findBrowser(), args: sandboxArguments });
  const page = await browser.newPage();
  const [{ urls, ...account }] = server.iceServers as [(typeof server.iceServers)[0]];
  // One address at a time, so that a working transport can't hide one that fails.
  for (const url of urls) {
    const heard = await page.evaluate(
      async (iceServers) => {
        // "relay" leaves out direct candidates, which two connections on one computer would
        // otherwise find.
        const ends = [1, 2].map(() => new RTCPeerConnection({ iceServers, iceTransportPolicy: 'relay' }));
        const [one, other] = ends as [RTCPeerConnection, RTCPeerConnection];
        one.onicecandidate = ({ candidate }) => other.addIceCandidate(candidate ?? undefined);
        other.onicecandidate = ({ candidate }) => one.addIceCandidate(candidate ?? undefined);
        // It has to exist before the offer is made, or the offer would have nothing to negotiate.
        const channel = one.createDataChannel('words');
        channel.onopen = () => channel.send('Moien');
        const heard = new Promise((resolve) => {
          other.ondatachannel = (event) => {
            event.channel.onmessage = ({ data }) => resolve(data);
          };
        });
        // Without an argument, it makes the offer itself, and for the other end the answer.
        await one.setLocalDescription();
        await other.setRemoteDescription(one.localDescription!);
        await other.setLocalDescription();
        await one.setRemoteDescription(other.localDescription!);
        return heard;
      },
      [{ urls: url, ...account }],
    );
    expect(heard).toBe('Moien');
  }
  await browser.close();
  await server.close();
});
