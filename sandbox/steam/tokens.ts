import { randomUUID } from 'node:crypto';

/** A sign-in lasts some two hundred days, what it opens on the web a day. */
export const REFRESH_TOKEN_MS = 200 * 86_400_000;
const ACCESS_TOKEN_MS = 86_400_000;

interface TokenClaims {
  iss: string;
  /** The SteamID64 it was issued to. */
  sub: string;
  aud: string[];
  iat: number;
  exp: number;
  jti: string;
}

const written = (part: object): string => Buffer.from(JSON.stringify(part)).toString('base64url');

/** How all of them begin. */
export const TOKEN_HEAD = written({ typ: 'JWT', alg: 'EdDSA' });

function write(claims: TokenClaims): string {
  return [TOKEN_HEAD, written(claims), 'c2FuZGJveA'].join('.');
}

export function refreshToken(steamId64: string, nowMs: number): string {
  return write({
    iss: 'steam',
    sub: steamId64,
    aud: ['web', 'client', 'renew', 'derive'],
    iat: Math.floor(nowMs / 1000),
    exp: Math.floor((nowMs + REFRESH_TOKEN_MS) / 1000),
    jti: randomUUID(),
  });
}

export function accessToken(steamId64: string, nowMs: number): string {
  return write({
    iss: 'r:sandbox',
    sub: steamId64,
    aud: ['web', 'client'],
    iat: Math.floor(nowMs / 1000),
    exp: Math.floor((nowMs + ACCESS_TOKEN_MS) / 1000),
    jti: randomUUID(),
  });
}

export function claimsOf(token: string): TokenClaims {
  return JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
}
