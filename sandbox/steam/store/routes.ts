import { STEAM_CHECKOUT_HOST as host } from '#shared/hosts.ts';
import { page, type Route, redirect } from '../../web/simulated-web.ts';
import { accountOfCookies } from '../web-sessions.ts';
import type { Transaction } from './state.ts';
import type { SimulatedStore } from './store.ts';

const SUBMIT = '/checkout/approvetxnsubmit';

const sheet = (body: string, status = 200) =>
  page(
    `<!doctype html><meta charset="utf-8"><title>Steam checkout</title>
    <body style="margin:3rem;font:16px sans-serif;background:#1b2838;color:#c7d5e0">${body}`,
    status,
  );

const signInFirst = () => sheet('<h1>Sign in to the account that makes this purchase</h1>', 403);

const approvalForm = ({ id, accountName, lines }: Transaction) =>
  sheet(`<h1>Approve a purchase as ${accountName}</h1>
    <ul>${lines.map(({ key, quantity }) => `<li>${quantity} × ${key}</li>`).join('')}</ul>
    <form method="post" action="${SUBMIT}">
      <input type="hidden" name="transaction_id" value="${id}">
      <button name="approved" value="1">Authorize</button>
      <button name="approved" value="0">Decline</button>
    </form>
    <p><a style="color:inherit" href="https://elsewhere.example/">A site outside Steam</a> ·
    <a style="color:inherit" href="https://${host}/checkout/done" target="_blank">A pop-up</a>`);

/** The checkout's pages. As on Steam, its address and its form both lead on to another page. */
export function checkoutRoutes(store: SimulatedStore): Route[] {
  return [
    {
      name: 'checkout-begin',
      method: 'GET',
      host,
      path: /^\/checkout\/begin\/(\d+)$/,
      answer: ({ captures: [id] }) => redirect(`https://${host}/checkout/approvetxn/${id}`),
    },
    {
      name: 'checkout-page',
      method: 'GET',
      host,
      path: /^\/checkout\/approvetxn\/(\d+)$/,
      answer(request) {
        const account = accountOfCookies(store.steam, request);
        const transaction = account && store.transaction(account, request.captures[0]);
        return transaction ? approvalForm(transaction) : signInFirst();
      },
    },
    {
      name: 'checkout-submit',
      method: 'POST',
      host,
      path: SUBMIT,
      answer(request) {
        const account = accountOfCookies(store.steam, request);
        if (!account) return signInFirst();
        const form = new URLSearchParams(request.body);
        store.decide(account, form.get('transaction_id') ?? '', form.get('approved') === '1');
        return redirect(`https://${host}/checkout/done`);
      },
    },
    {
      name: 'checkout-done',
      method: 'GET',
      host,
      path: '/checkout/done',
      answer: () => sheet('<h1>You may close this window</h1>'),
    },
  ];
}
