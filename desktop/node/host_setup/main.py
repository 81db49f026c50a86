# The host setup script: what the server itself does for one `remoteSetup` action.
#
# The files of this folder are joined in the order of their names and fed to the server's Python as one
# program (../host-setup.ts). So they share their names, and at the top level they only define things.
# They need the standard library alone, and must run on Python 3.6: an old Python has to be able to say
# that it is too old.

import base64
import json
import traceback


def main(encoded_body):
    """Runs the action of a body (JSON in Base64), and always answers."""
    emit(started=True)
    try:
        body = json.loads(base64.b64decode(encoded_body).decode('utf-8'))
        if body['action'] != 'performance':  # /proc is the same to everybody
            enter_login_environment()
        reply = dispatch(body)
    except SetupError as error:
        reply = {'ok': False, 'error': str(error)}
    except PermissionError as error:
        reply = {'ok': False, 'error': f'没有权限访问 {error.filename or "所需的文件"}，请检查远端的文件权限'}
    except Exception:
        note(traceback.format_exc())
        reply = {'ok': False, 'error': '远端操作失败，请查看执行日志'}
    emit(reply=dict(reply, logs=without_token(LOGS)))


def dispatch(body):
    # Only Windows has an installer, and it needs a package to install.
    if body['action'] == 'deploy' and not (on_windows() and '_bundle' in body):
        return reuse_connector(body)
    if on_windows():
        return windows_dispatch(body)
    actions = {
        'detect': detect,
        'performance': sample_performance,
        'install': install,
        'configure-codex': configure_codex,
        'configure-tmux': configure_tmux,
        'github-status': github_status,
        'github-identity': github_identity,
        'github-keygen': github_keygen,
        'github-apply': github_apply,
        'github-test': github_test,
        'docker': docker_manage,
        # Here everything runs in the foreground, so there is never a job.
        'management-jobs': lambda body: {'ok': True, 'managementJobs': [], 'managementNext': ''},
        'management-job': no_such_job,
        'management-cancel': no_such_job,
    }
    require(body['action'] in actions, '不支持此远端操作')
    return actions[body['action']](body)


def no_such_job(body):
    raise SetupError('此主机上没有这项任务')
