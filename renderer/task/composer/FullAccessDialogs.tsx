// The two confirmations that guard full access. They hang on the body, since the task's page confines fixed layers.

import { FolderSimpleIcon, GlobeIcon, ShieldWarningIcon, TerminalWindowIcon } from '@phosphor-icons/react';
import { createPortal } from 'react-dom';
import { Dialog, TextButton } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { updateAgentPreferences } from './preference-changes.ts';

/**
 * The names serve as React keys in the list, so they must stay distinct.
 */
const capabilities = [
  { icon: <FolderSimpleIcon />, name: '文件和文件夹', reach: '读取、创建、修改、上传或删除此计算机上任意位置的文件' },
  { icon: <TerminalWindowIcon />, name: '终端命令', reach: '运行命令、安装软件和更改系统设置' },
  { icon: <GlobeIcon />, name: '互联网和已连接的应用', reach: '访问网站、发送数据并使用已启用的插件' },
];

/**
 * One element shared by both dialogs, which works because it has neither state nor props that
 * differ.
 */
const warningSign = <ShieldWarningIcon className="icon large caution" />;

/**
 * The step that AutonomyMenu puts before a change into full access. Cancelling or closing only
 * drops the layer and leaves the mode as it was.
 */
export function FullAccessDialog({ scope }: { scope: ComposerScope }) {
  const close = () => scope.closeLayer('confirm-full-access');
  // Here the mode is actually changed. The layer is closed first, so the dialog does not wait for
  // the update to finish.
  const confirm = () => {
    close();
    updateAgentPreferences(scope, { autonomyMode: 'full-access' });
  };
  // A locked scope disables confirming but not cancelling, so the user can always leave.
  const footer = (
    <>
      <TextButton className="large" onClick={close}>
        取消
      </TextButton>
      <TextButton className="large danger" data-autofocus disabled={scope.isLocked} onClick={confirm}>
        确认
      </TextButton>
    </>
  );
  return createPortal(
    <Dialog title="要开启完全访问权限吗？" role="alertdialog" icon={warningSign} footer={footer} onClose={close}>
      <p>
        Quillfen
        将能够在未经逐项许可的情况下，在这台计算机上的任何位置运行命令、使用互联网，以及创建和编辑文件。这包括但不限于：
      </p>
      <ul className="capabilities">
        {capabilities.map(({ icon, name, reach }) => (
          <li key={name} className="marked">
            {icon}
            <b>{name}</b>
            <span className="hint">{reach}</span>
          </li>
        ))}
      </ul>
      <p>
        这会带来敏感数据丢失或泄露、提示注入等风险。你可以将其关闭。
        <button type="button" className="link" onClick={() => scope.openLayer('reasoning')}>
          了解更多
        </button>
      </p>
    </Dialog>,
    document.body,
  );
}

/**
 * Guards maximum reasoning, which this dialog couples with full access. Closing it through onClose
 * changes neither preference.
 */
export function MaxReasoningDialog({ scope }: { scope: ComposerScope }) {
  const close = () => scope.closeLayer('confirm-max-reasoning');
  const confirm = () => {
    close();
    // Both preferences travel in one change, so there is no moment between two updates in which
    // only one of them has been requested.
    updateAgentPreferences(scope, { reasoningEffort: 'max', autonomyMode: 'full-access' });
  };
  const footer = (
    <>
      <TextButton className="large" disabled={scope.isLocked} onClick={confirm}>
        使用完全访问权限
      </TextButton>
      <TextButton className="large primary" data-autofocus disabled={scope.isLocked} onClick={confirm}>
        继续
      </TextButton>
    </>
  );
  // The portal moves only the DOM nodes; in React's tree the dialog remains a child of its caller,
  // and its events bubble there.
  return createPortal(
    <Dialog
      title="是否启用极限搭配完全访问权限？"
      role="alertdialog"
      icon={warningSign}
      footer={footer}
      onClose={close}
    >
      <p>
        开启极限和完全访问权限后，Quillfen
        可在未经逐项询问的前提下运行命令、联网检索并编辑本机文件，同时启用深度推理。你仍可随时切回更严格的权限模式。
      </p>
    </Dialog>,
    document.body,
  );
}
