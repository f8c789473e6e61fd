/*
 * Lists the entries of authorityResources as cards between two notes on how to use them, and opens
 * an entry's address in the in-app browser. It holds no state and sends no request.
 */
import { ArrowSquareOutIcon } from '@phosphor-icons/react';
import { openInAppBrowser, TextButton } from '../../kit/kit.ts';
import { authorityResources } from './authority-resources.ts';

/**
 * The name serves as the React key of a card, so two entries in authorityResources must not share
 * one. The order of the cards is the order of that array.
 */
export function ResourcesTab() {
  return (
    <section className="research-resources">
      <h2>权威资源入口</h2>
      <p className="hint">
        优先使用发布机构的官方题录、状态与版本。标准全文受版权或公开范围限制时，仅提供官方入口，不复制未授权正文。
      </p>
      <ul className="research-cards">
        {authorityResources.map(({ name, owner, kind, access, scope, url }) => (
          <li key={name}>
            <header>
              <h3>{name}</h3>
              <span className="aside">
                {kind} · {access}
              </span>
            </header>
            <small>{owner}</small>
            <p>{scope}</p>
            <footer>
              <TextButton className="quiet small" onClick={() => openInAppBrowser(url)}>
                <ArrowSquareOutIcon />
                打开官方资源
              </TextButton>
            </footer>
          </li>
        ))}
      </ul>
      <p className="hint">
        标准状态、勘误与替代关系会变化。用于检测、验收、施肥决策或规划合规时，应记录检索日期，并以主管部门最新正式版本为准。
      </p>
    </section>
  );
}
