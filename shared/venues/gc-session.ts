import type { GcItem } from './gc-items.ts';

/** How an account stands with the CS2 game coordinator. Only a connected session has a generation. */
export interface GcConnectionStatus {
  state: 'CONNECTED' | 'DISCONNECTED' | 'BLOCKED_ELSEWHERE';
  generation: number | null;
  detail: string | null;
  observedAt: string | null;
}

/** Everything in the main inventory at one moment; what lies in storage units is not in it. */
export interface GcInventorySnapshot {
  items: GcItem[];
  generation: number;
}

export interface GcStorageUnit {
  casketId: string;
  label: string | null;
  containsCount: number;
  generation: number;
}

export interface CasketContentsRecord {
  casketId: string;
  items: GcItem[];
  containsCount: number;
  countGeneration: number;
  itemsGeneration: number;
  completeness: 'complete' | 'incomplete';
  /** A read that went over the wire counts against the account's budget, a cached one is free. */
  transport: 'cache' | 'wire';
}

export type GcItemEvent =
  | { kind: 'added'; item: GcItem; generation: number }
  | { kind: 'updated'; previousItem: GcItem; item: GcItem; generation: number }
  | { kind: 'removed'; itemId: string; generation: number }
  | { kind: 'disconnected'; reason: string; generation: number };
