import type { InventoryGroupRow } from '#shared/answers/inventory.ts';
import type { AskEngine } from '#shared/answers/table.ts';
import type { CommandOf, InventoryFilter } from '#shared/commands/types.ts';
