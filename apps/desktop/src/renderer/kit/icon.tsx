import {
  Activity,
  Archive,
  ArrowDown,
  ArrowDownLeft,
  ArrowLeft,
  ArrowLeftRight,
  ArrowRight,
  ArrowUp,
  ArrowUpRight,
  Ban,
  Bell,
  Book,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronsRight,
  ChevronUp,
  CircleAlert,
  CircleCheck,
  CircleDot,
  CircleX,
  Clock,
  Coins,
  Copy,
  Download,
  ExternalLink,
  Eye,
  EyeOff,
  FileText,
  Funnel,
  Globe,
  History,
  Hourglass,
  ImageOff,
  Inbox,
  Info,
  KeyRound,
  Layers,
  LayoutDashboard,
  ListChecks,
  Loader,
  Lock,
  LogIn,
  LogOut,
  type LucideIcon,
  Mail,
  Minus,
  Package,
  Pause,
  Pencil,
  Pin,
  Plug,
  Plus,
  QrCode,
  Receipt,
  RefreshCw,
  Route,
  Search,
  Send,
  Settings,
  ShieldCheck,
  ShieldHalf,
  ShoppingCart,
  Smartphone,
  Tag,
  Trash2,
  TrendingUp,
  TriangleAlert,
  Undo2,
  Upload,
  User,
  UserPlus,
  Users,
  Wallet,
  WifiOff,
  X,
  Zap,
} from 'lucide-react';

/** The desk's own names for its glyphs, so that word tables and views name a meaning and no library. */
const GLYPHS = {
  activity: Activity,
  'alert-circle': CircleAlert,
  'alert-triangle': TriangleAlert,
  archive: Archive,
  'arrow-down': ArrowDown,
  'arrow-down-left': ArrowDownLeft,
  'arrow-left': ArrowLeft,
  'arrow-left-right': ArrowLeftRight,
  'arrow-right': ArrowRight,
  'arrow-up': ArrowUp,
  'arrow-up-right': ArrowUpRight,
  ban: Ban,
  bell: Bell,
  book: Book,
  check: Check,
  'check-circle': CircleCheck,
  'chevron-down': ChevronDown,
  'chevron-left': ChevronLeft,
  'chevron-right': ChevronRight,
  'chevron-up': ChevronUp,
  'chevrons-right': ChevronsRight,
  'circle-dot': CircleDot,
  clock: Clock,
  coins: Coins,
  copy: Copy,
  dashboard: LayoutDashboard,
  download: Download,
  'external-link': ExternalLink,
  eye: Eye,
  'eye-off': EyeOff,
  'file-text': FileText,
  filter: Funnel,
  globe: Globe,
  history: History,
  hourglass: Hourglass,
  'image-off': ImageOff,
  inbox: Inbox,
  info: Info,
  key: KeyRound,
  layers: Layers,
  'list-checks': ListChecks,
  loader: Loader,
  lock: Lock,
  'log-in': LogIn,
  'log-out': LogOut,
  mail: Mail,
  minus: Minus,
  package: Package,
  pause: Pause,
  pencil: Pencil,
  pin: Pin,
  'pin-filled': Pin,
  plug: Plug,
  plus: Plus,
  'qr-code': QrCode,
  receipt: Receipt,
  refresh: RefreshCw,
  route: Route,
  search: Search,
  send: Send,
  settings: Settings,
  'shield-check': ShieldCheck,
  'shopping-cart': ShoppingCart,
  smartphone: Smartphone,
  tag: Tag,
  'trade-protected': ShieldHalf,
  trash: Trash2,
  'trending-up': TrendingUp,
  undo: Undo2,
  upload: Upload,
  user: User,
  'user-plus': UserPlus,
  users: Users,
  wallet: Wallet,
  'wifi-off': WifiOff,
  x: X,
  'x-circle': CircleX,
  zap: Zap,
} satisfies Record<string, LucideIcon>;

export type GlyphName = keyof typeof GLYPHS;

interface IconProps {
  name: GlyphName;
  size?: number;
  strokeWidth?: number;
  className?: string;
  /** Names the glyph to assistive technology; without it the glyph is decoration. */
  label?: string;
}

export function Icon({ name, size = 16, strokeWidth = 1.75, className, label }: IconProps) {
  const Glyph = GLYPHS[name];
  const classes = ['icon', name === 'loader' && 'spinner', className].filter(Boolean).join(' ');
  return (
    <Glyph
      className={classes}
      size={size}
      strokeWidth={strokeWidth}
      data-filled={name === 'pin-filled' || undefined}
      focusable={false}
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    />
  );
}

export function Spinner({ size = 16, label }: { size?: number; label?: string }) {
  const glyph = <Icon name="loader" size={size} strokeWidth={2.25} />;
  return label ? (
    <span className="spinner-status" role="status" aria-label={label}>
      {glyph}
    </span>
  ) : (
    glyph
  );
}
