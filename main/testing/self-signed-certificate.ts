/*
 * Builds an X.509 certificate by hand as nested DER values: the inner parts are encoded first, and
 * each outer sequence measures and wraps them. The fresh private key signs the sequence that holds
 * its own public key, and `NAME` stands as both issuer and subject, which makes the certificate
 * self-signed. Key and certificate leave as PEM text.
 */
import { generateKeyPairSync, sign } from 'node:crypto';

function der(tag: number, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts);
  const size = body.length;
  // Below 128 the length is one byte; above that, a first byte says how many length bytes follow.
  // A body of 300 bytes gives 0x82, 0x01, 0x2c. Two length bytes reach 65,535, so a body must not
  // be longer.
  const length = size < 0x80 ? [size] : size < 0x100 ? [0x81, size] : [0x82, size >> 8, size & 0xff];
  return Buffer.concat([Buffer.from([tag, ...length]), body]);
}

const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
const hex = (text: string) => Buffer.from(text, 'hex');
const utcTime = (text: string) => der(0x17, Buffer.from(text));

const VERSION_3_SERIAL_1 = hex('a003020102020101');
const ECDSA_WITH_SHA256 = sequence(hex('06082a8648ce3d040302'));
const NAME = sequence(der(0x31, sequence(hex('0603550403'), der(0x0c, Buffer.from('local sites')))));

/** A fresh key and a certificate that only a client without certificate checks accepts. */
export function selfSignedCertificate(): { key: string; cert: string } {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  // UTCTime has two-digit years, and X.509 reads 50 and above as 19xx, so 49 is the last year this
  // form can hold.
  const validity = sequence(utcTime('200101000000Z'), utcTime('491231000000Z'));
  const subjectKey = publicKey.export({ type: 'spki', format: 'der' });
  const signed = sequence(VERSION_3_SERIAL_1, ECDSA_WITH_SHA256, NAME, validity, NAME, subjectKey);
  // The signature covers the exact bytes of `signed`, so the same buffer must be signed and
  // embedded. The leading 00 says that the bit string has no unused bits.
  const certificate = sequence(signed, ECDSA_WITH_SHA256, der(0x03, hex('00'), sign('sha256', signed, privateKey)));
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${certificate.toString('base64').replace(/.{64}(?=.)/g, '$&\n')}\n-----END CERTIFICATE-----\n`,
  };
}
