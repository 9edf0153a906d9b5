export interface MarketplaceProtection {
  preventDuplicates: boolean;
  version: number;
}

/**
 * Whether a second listing of an item on another venue is refused. The shell keeps the setting and
 * tells it after every start, so until then the careful answer holds.
 */
export class ProtectionSetting {
  private present: MarketplaceProtection = { preventDuplicates: true, version: 1 };

  current(): MarketplaceProtection {
    return { ...this.present };
  }

  set(preventDuplicates: boolean): void {
    if (preventDuplicates === this.present.preventDuplicates) return;
    this.present = { preventDuplicates, version: this.present.version + 1 };
  }
}
