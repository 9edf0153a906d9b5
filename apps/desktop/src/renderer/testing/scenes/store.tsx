import { StoreView } from '../../markets/store/store-view.tsx';

/** The hidden store page of one account. */
export default function StoreScene() {
  return <StoreView accountId="anna" />;
}
